import { errorWithCode } from '../result.ts'
import { StoredText } from './stored-text.ts'

/** A note's text at one moment. */
export interface NoteText {
  /** The text with the file's own line ends. */
  text: string
  /** Identifies this state of the file. A write with this version succeeds only if the file has not changed since. */
  version: string
  /** Whether Yorv wrote this text, and not another program. */
  isOwn: boolean
  /** False for another encoding. Such text can be shown, but writing it back would damage it. */
  isUtf8: boolean
  /** Whether the file's permissions forbid the user to write to it. */
  isWriteProtected?: boolean
}

/**
 * Either the version that was written, or the file's current text if it has changed since the writer read it (null if
 * the file is gone). `keptAs` is the path of a copy that holds the replaced text of another program.
 */
export type NoteWriteAnswer = ({ version: string } | { current: NoteText | null }) & { keptAs?: string }

/**
 * Returns the new text of a note for its current one, or null to change nothing. Lines end in "\n". It may be called
 * several times, so it must have no side effects.
 */
export type NoteEdit = (text: string) => string | null

/** Reading a larger note for the index would block every window. */
export const LARGEST_INDEXED_NOTE = 16 * 1024 * 1024

export const NOTE_MISSING = 'note_missing'
export const NOTE_LOCKED = 'note_locked'
export const VAULT_GONE = 'vault_gone'
/** A network disk lets each call wait. */
export const DISK_SILENT = 'disk_silent'

export const vaultGone = () => errorWithCode(VAULT_GONE, 'The vault folder is gone.')

export const DISK_AWAY = 'disk_away'

/** A folder of the vault is a disk of its own, which was taken out. */
export const diskAway = () => errorWithCode(DISK_AWAY, 'The disk of this folder is not connected.')

export const NOT_UTF8 = 'This note is not UTF-8 text, so Yorv does not write to it.'

/**
 * Applies an edit to a note. Returns the resulting text, and what has to be written (null if nothing changed). Throws
 * if the note can't be edited.
 */
export function editNoteText(
  current: Pick<NoteText, 'text' | 'isUtf8'> | null,
  edit: NoteEdit,
): { text: string | null; written: string | null } {
  if (!current) throw errorWithCode(NOTE_MISSING, 'The note is missing.')
  const stored = new StoredText(current.text)
  const text = edit(stored.text)
  if (text === null || text === stored.text) return { text, written: null }
  if (!current.isUtf8) throw new Error(NOT_UTF8)
  return { text, written: stored.withText(text) }
}

/** Adds lines to the end of a text, without changing anything before them. */
export const withLinesAdded = (text: string, lines: string): string =>
  text === '' || text.endsWith('\n') ? `${text}${lines}\n` : `${text}\n${lines}`
