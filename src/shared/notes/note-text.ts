import { errorWithCode } from '../result.ts'
import { StoredText } from './stored-text.ts'

/** A note's text at one moment. */
export interface NoteText {
  /** With the line ends of the file. */
  text: string
  /** Names this state of the file: a write that gives it counts only while the file still is as it was read. */
  version: string
  /** Yorv wrote it, and not another program. */
  isOwn: boolean
  /** Text in another encoding can be shown, but not be written back without harm. */
  isUtf8: boolean
  /** The file's permissions keep the user from writing to it. */
  isWriteProtected?: boolean
}

/**
 * The version that was written, or what the file holds instead of what the writer has read; null when it is gone. `keptAs`
 * is a new copy of what another program had written.
 */
export type NoteWriteAnswer = ({ version: string } | { current: NoteText | null }) & { keptAs?: string }

/**
 * Makes a note's new text from its present one, null to leave it alone. Lines end in "\n". It may run several times, so
 * it must not do anything else.
 */
export type NoteEdit = (text: string) => string | null

/** Reading a larger note for the index would hold up every window. */
export const LARGEST_INDEXED_NOTE = 16 * 1024 * 1024

/** Codes of errors. */
export const NOTE_MISSING = 'note_missing'
export const NOTE_LOCKED = 'note_locked'
export const VAULT_GONE = 'vault_gone'

export const vaultGone = () => errorWithCode(VAULT_GONE, 'The vault folder is gone.')

export const NOT_UTF8 = 'This note is not UTF-8 text, so Yorv does not write to it.'

/** What an edit makes of a note: its text, and what to write; null when nothing changes. Fails for what can't be edited. */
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

/** A text with lines added at its end; nothing that stands there is touched. */
export const withLinesAdded = (text: string, lines: string): string =>
  text === '' || text.endsWith('\n') ? `${text}${lines}\n` : `${text}\n${lines}`
