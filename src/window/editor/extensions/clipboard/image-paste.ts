import { StateEffect, StateField, Transaction, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import type { IpcResult } from '#shared/result.ts'

export const PASTED_IMAGE_PLACEHOLDER = '![Uploading...]()'

type SavedImage = IpcResult<{ relativePath: string }>

export interface ImagePastePorts {
  save(bytes: Uint8Array, fileName: string, notePath: string | null): Promise<SavedImage>
  /** Changes a note that is not shown here any more; null leaves it as it is. */
  editNote(path: string, change: (text: string) => string | null): Promise<unknown>
}

/** An image on its way into a note. */
interface PastedImage {
  notePath: string | null
}

interface Placeholder {
  image: PastedImage
  from: number
  to: number
}

const addPlaceholder = StateEffect.define<Placeholder>()

/** Where each image will stand, however the text around it changes meanwhile. */
const placeholderField = StateField.define<readonly Placeholder[]>({
  create: () => [],
  update(placeholders, { changes, docChanged, effects }) {
    let kept = placeholders
    if (docChanged && kept.length) {
      kept = kept
        .map(({ image, from, to }) => ({ image, from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) }))
        .filter(({ from, to }) => from < to)
    }
    for (const effect of effects) if (effect.is(addPlaceholder)) kept = [...kept, effect.value]
    return kept
  },
})

const twoDigits = (number: number) => String(number).padStart(2, '0')

export function pastedImageName(time: Date): string {
  const date = [time.getFullYear(), time.getMonth() + 1, time.getDate()].map(twoDigits).join('')
  return `Pasted-image-${date}-${[time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join('')}.png`
}

/** A blank or a bracket would end the link's address, and a "%41" in a file's name is no "A". */
export const imageLink = (path: string) =>
  `![](${path.replace(/%(?=[\da-f]{2})|[\s()<>\\]/gi, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)})`

/** The images that a note waits for, in the order of their placeholders. */
const awaited = new Map<string, PastedImage[]>()

function finishShown(view: EditorView, image: PastedImage, text: string): boolean {
  const { state } = view
  const place = view.dom.isConnected && state.field(placeholderField, false)?.find((one) => one.image === image)
  if (!place) return false
  // Whoever wrote into the placeholder keeps what was written.
  const from = state.sliceDoc(place.from, place.to) === PASTED_IMAGE_PLACEHOLDER ? place.from : place.to
  const selection = state.selection.map(state.changes({ from, to: place.to, insert: text }))
  // Undoing then takes the image away and does not bring the placeholder back.
  view.dispatch({ changes: { from, to: place.to }, annotations: Transaction.addToHistory.of(false) })
  if (text) view.dispatch({ changes: { from, insert: text }, selection, userEvent: 'input.paste' })
  return true
}

/** Puts the text in place of an image's placeholder, also when the user has gone on to another note. */
async function finish(view: EditorView, image: PastedImage, text: string, ports: ImagePastePorts) {
  const { notePath } = image
  const images = (notePath !== null && awaited.get(notePath)) || []
  try {
    if (finishShown(view, image, text) || notePath === null) return
    await ports.editNote(notePath, (note) => {
      const parts = note.split(PASTED_IMAGE_PLACEHOLDER)
      const index = images.indexOf(image)
      if (index >= parts.length - 1) return null
      const before = parts.slice(0, index + 1).join(PASTED_IMAGE_PLACEHOLDER)
      return before + text + parts.slice(index + 1).join(PASTED_IMAGE_PLACEHOLDER)
    })
  } finally {
    images.splice(images.indexOf(image), 1)
    if (notePath !== null && !images.length) awaited.delete(notePath)
  }
}

async function saveImage(view: EditorView, image: PastedImage, file: File, ports: ImagePastePorts) {
  let link = ''
  try {
    const bytes = new Uint8Array(await file.arrayBuffer())
    const saved = await ports.save(bytes, pastedImageName(new Date()), image.notePath)
    if (saved.success) link = imageLink(saved.relativePath)
    else console.error('[ImagePaste] Failed to save image:', saved.error)
  } catch (error) {
    console.error('[ImagePaste] Error processing pasted image:', error)
  }
  try {
    await finish(view, image, link, ports)
  } catch (error) {
    console.error('[ImagePaste] Error processing pasted image:', error)
  }
}

function insertPlaceholder(view: EditorView, image: PastedImage) {
  const { state } = view
  const from = state.selection.main.head
  const to = from + PASTED_IMAGE_PLACEHOLDER.length
  if (image.notePath !== null) {
    const images = awaited.get(image.notePath) ?? []
    const before = state.field(placeholderField).filter((place) => place.from < from)
    images.splice(Math.max(0, ...before.map((place) => images.indexOf(place.image) + 1)), 0, image)
    awaited.set(image.notePath, images)
  }
  view.dispatch({
    changes: { from, insert: PASTED_IMAGE_PLACEHOLDER },
    selection: { anchor: to },
    effects: addPlaceholder.of({ image, from, to }),
    scrollIntoView: true,
    userEvent: 'input.paste',
  })
}

/** A pasted image becomes a file beside the notes and a link to it. */
export const imagePaste = (getNotePath: () => string | null, ports: ImagePastePorts): Extension => [
  placeholderField,
  EditorView.domEventHandlers({
    paste(event, view) {
      const item = [...(event.clipboardData?.items ?? [])].find(({ type }) => type.startsWith('image/'))
      if (!item || view.state.readOnly) return false
      event.preventDefault()
      const file = item.getAsFile()
      if (!file) return true
      const image = { notePath: getNotePath() }
      insertPlaceholder(view, image)
      void saveImage(view, image, file, ports)
      return true
    },
  }),
]
