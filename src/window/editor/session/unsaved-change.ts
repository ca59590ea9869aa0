import type { TextChange } from '#shared/notes/index.ts'

/** The change that turns the file's text into the unsaved text. */
interface UnsavedChange extends TextChange {
  /** The fingerprint of the text in which it was typed. */
  typedOn: string
}

/**
 * Tells versions of a text apart. It runs while the user types, so it reads only a sample of a long text. If two
 * versions look the same to it, the change still fits.
 */
function fingerprint(text: string): string {
  const step = Math.max(1, text.length >> 12)
  let hash = 0
  for (let index = 0; index < text.length; index += step)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) + index
  return `${text.length}-${hash}`
}

export function packChange(change: TextChange, typedOn: string): string {
  return JSON.stringify({ ...change, typedOn: fingerprint(typedOn) } satisfies UnsavedChange)
}

/** Returns the change, and whether it was typed in this text. */
export function unpackChange(copy: string, text: string): { change: TextChange; fits: boolean } {
  const { typedOn, ...change } = JSON.parse(copy) as UnsavedChange
  return { change, fits: typedOn === fingerprint(text) }
}
