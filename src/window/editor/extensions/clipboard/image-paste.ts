import { Facet, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { savePatiently } from '#core/open-files/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { SavedImage } from '#shared/channels/attachments.ts'
import { errorText } from '#shared/result.ts'
import { awaitText } from '../awaited-text.ts'

export interface ImagePastePorts {
  save(bytes: Uint8Array, fileName: string, notePath: string | null): Promise<SavedImage>
}

const twoDigits = (number: number) => String(number).padStart(2, '0')

function pastedImageName(time: Date, type: string): string {
  const date = [time.getFullYear(), time.getMonth() + 1, time.getDate()].map(twoDigits).join('')
  return `Pasted-image-${date}-${[time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join('')}.${type === 'image/jpeg' ? 'jpg' : type.slice('image/'.length)}`
}

/**
 * Escapes spaces and brackets, which would end the link's address, and "%", so that "%41" in a file name doesn't become
 * "A".
 */
export const imageLink = (path: string) =>
  `![](${path.replace(/%(?=[\da-f]{2})|[\s()<>\\]/gi, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)})`

async function saveImage(file: File, notePath: string | null, ports: ImagePastePorts): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const name = pastedImageName(new Date(), file.type)
  const saved = await savePatiently(notePath ?? '', 'picture', () => ports.save(bytes, name, notePath))
  if (saved.success) return imageLink(saved.relativePath)
  uiController.showToast(`The picture could not be saved: ${saved.error}`, 'error')
  return ''
}

async function insertImage(
  view: EditorView,
  at: number,
  file: File,
  notePath: string | null,
  ports: ImagePastePorts,
): Promise<void> {
  const finish = awaitText(view, { from: at, to: at, label: 'Uploading...' })
  const link = await saveImage(file, notePath, ports)
  try {
    await finish(link)
  } catch (error) {
    console.error('[ImagePaste] Error processing pasted image:', error)
    uiController.showToast(`The picture is in your vault, but not in the note: ${errorText(error)}`, 'error')
  }
}

/** Saves the pictures of a pasted text, which are given as data URLs. */
export const savePictures = Facet.define<(view: EditorView, pictures: { at: number; source: string }[]) => void>()

function fileOf(source: string): File {
  const [, type = '', data = ''] = /^data:([^;]+);base64,(.*)$/.exec(source)!
  return new File([Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0))], '', { type })
}

/**
 * Returns the copied picture, or null if something else was copied. Office programs also add a picture to copied texts
 * and tables.
 */
export function copiedPicture(data: DataTransfer | null): DataTransferItem | null {
  const picture = [...(data?.items ?? [])].find(({ type }) => type.startsWith('image/'))
  if (!data || !picture) return null
  const { body } = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  return body.textContent.trim() ? null : picture
}

/** Saves a pasted image as a file beside the notes, and inserts a link to it. */
export const imagePaste = (getNotePath: () => string | null, ports: ImagePastePorts): Extension => [
  savePictures.of((view, pictures) => {
    const { selection } = view.state
    for (const { at, source } of pictures) void insertImage(view, at, fileOf(source), getNotePath(), ports)
    if (pictures.length) view.dispatch({ selection })
  }),
  EditorView.domEventHandlers({
    paste(event, view) {
      const item = copiedPicture(event.clipboardData)
      if (!item || view.state.readOnly) return false
      event.preventDefault()
      const file = item.getAsFile()
      if (!file) return true
      void insertImage(view, view.state.selection.main.head, file, getNotePath(), ports)
      return true
    },
  }),
]
