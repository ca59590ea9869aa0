import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { TextChange } from '#shared/notes/index.ts'
import { pathBaseName, pathDirName } from '#shared/paths/index.ts'

/** The change that turns the file's text into the unsaved text. */
interface UnsavedCopy extends TextChange {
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

/** The notes that may have a copy. For all others, a save need not ask the main process to delete one. */
const kept = new Set<string>()

/** For words that have no place in a note any more. False if no note could be created. */
export async function createNoteOfCopy(path: string, words: string): Promise<boolean> {
  const title = `${stripKnownNoteSuffix(pathBaseName(path))} (unsaved text)`
  const made = await notesController.create({ title, content: words, targetDirectory: pathDirName(path) })
  if (made.success) uiController.showToast(`Text that was not saved is now in "${title}"`, 'warning')
  return made.success
}

/** Brings back the words that were typed into notes which are no longer in the vault. */
export async function restoreTextsOfGoneNotes(vaultPath: string): Promise<void> {
  for (const { path, text } of await requireAppBridge().findTextsOfGoneNotes(vaultPath)) {
    const words = (JSON.parse(text) as UnsavedCopy).insert
    if (!words.trim() || (await createNoteOfCopy(path, words))) await requireAppBridge().forgetUnsavedText(path)
  }
}

const warn = (error: unknown) => console.warn('[Editor] unsaved copy failed:', error)

/**
 * Copies of unsaved texts, which survive a crash of the page or the program. They are only a second safeguard, so
 * callers can ignore a failure.
 */
export const unsavedCopies = {
  async keep(path: string, typedOn: string, change: TextChange): Promise<boolean> {
    try {
      const copy: UnsavedCopy = { ...change, typedOn: fingerprint(typedOn) }
      kept.add(path)
      await requireAppBridge().keepUnsavedText(path, JSON.stringify(copy))
      return true
    } catch (error) {
      warn(error)
      return false
    }
  },
  async forget(path: string): Promise<void> {
    try {
      if (kept.delete(path)) await requireAppBridge().forgetUnsavedText(path)
    } catch (error) {
      warn(error)
    }
  },
  /** Returns the unsaved change, and whether it was typed in this text. */
  async find(path: string, text: string): Promise<{ change: TextChange; fits: boolean } | undefined> {
    try {
      const copy = await requireAppBridge().findUnsavedText(path)
      if (!copy) return undefined
      kept.add(path)
      const { typedOn, ...change } = JSON.parse(copy) as UnsavedCopy
      return { change, fits: typedOn === fingerprint(text) }
    } catch (error) {
      warn(error)
      return undefined
    }
  },
}
