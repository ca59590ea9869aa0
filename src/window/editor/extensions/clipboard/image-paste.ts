import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import type { IpcResult } from '#shared/result.ts'
import { awaitedTextsExtension, awaitText, type AwaitedPlace } from '../awaited-text.ts'

type SavedImage = IpcResult<{ relativePath: string }>

export interface ImagePastePorts {
  save(bytes: Uint8Array, fileName: string, notePath: string | null): Promise<SavedImage>
  editNote: AwaitedPlace['editNote']
}

const twoDigits = (number: number) => String(number).padStart(2, '0')

export function pastedImageName(time: Date): string {
  const date = [time.getFullYear(), time.getMonth() + 1, time.getDate()].map(twoDigits).join('')
  return `Pasted-image-${date}-${[time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join('')}.png`
}

/** A blank or a bracket would end the link's address, and a "%41" in a file's name is no "A". */
export const imageLink = (path: string) =>
  `![](${path.replace(/%(?=[\da-f]{2})|[\s()<>\\]/gi, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)})`

async function saveImage(file: File, notePath: string | null, ports: ImagePastePorts): Promise<string> {
  try {
    const bytes = new Uint8Array(await file.arrayBuffer())
    const saved = await ports.save(bytes, pastedImageName(new Date()), notePath)
    if (saved.success) return imageLink(saved.relativePath)
    console.error('[ImagePaste] Failed to save image:', saved.error)
  } catch (error) {
    console.error('[ImagePaste] Error processing pasted image:', error)
  }
  return ''
}

async function insertImage(view: EditorView, file: File, notePath: string | null, ports: ImagePastePorts) {
  const { head } = view.state.selection.main
  const finish = awaitText(view, { from: head, to: head, label: 'Uploading...', editNote: ports.editNote })
  try {
    await finish(await saveImage(file, notePath, ports))
  } catch (error) {
    console.error('[ImagePaste] Error processing pasted image:', error)
  }
}

/** The picture that was copied, if it was one: office programs add a picture of the text or the table to these. */
export function copiedPicture(data: DataTransfer | null): DataTransferItem | null {
  const picture = [...(data?.items ?? [])].find(({ type }) => type.startsWith('image/'))
  if (!data || !picture) return null
  const { body } = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  return body.textContent.trim() ? null : picture
}

/** A pasted image becomes a file beside the notes and a link to it. */
export const imagePaste = (getNotePath: () => string | null, ports: ImagePastePorts): Extension => [
  awaitedTextsExtension,
  EditorView.domEventHandlers({
    paste(event, view) {
      const item = copiedPicture(event.clipboardData)
      if (!item || view.state.readOnly) return false
      event.preventDefault()
      const file = item.getAsFile()
      if (!file) return true
      void insertImage(view, file, getNotePath(), ports)
      return true
    },
  }),
]
