import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import { withKanbanWords, withoutTranscriptMarks } from '#shared/notes/index.ts'
import { isBoardPath, isDrawingPath } from '#shared/paths/index.ts'
import { readableText } from '../vault/note-texts/decode-note.ts'
import { boardWords } from './board-words.ts'

export interface ReadNote {
  text: string
  /** The file's modification time, in milliseconds. */
  modified: number
  /** Changes when the file is replaced or written to. */
  version: string
}

/** Opens without blocking, since a named pipe might never send any data. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** The shapes of a drawing. They can take megabytes, and contain no words. */
const SHAPES = /```compressed-json\n[^]*?```/
/** Their lines stay, as the index tells on which line something stands. */
const withoutShapes = (text: string) => text.replace(SHAPES, (shapes) => shapes.replace(/[^\n]+/g, ''))

/**
 * What people have written or said in a file. A board or a drawing also stores what its items look like, and a voice note
 * has marks around its transcript.
 */
export function wordsOf(path: string, text: string): string {
  if (isBoardPath(path)) return boardWords(text)
  return isDrawingPath(path) ? withoutShapes(text) : withKanbanWords(withoutTranscriptMarks(text))
}

const versionOf = ({ dev, ino, size, mtimeMs, ctimeMs }: Stats) => `${dev} ${ino} ${size} ${mtimeMs} ${ctimeMs}`

function open(path: string): number | null {
  try {
    return openSync(path, FLAGS)
  } catch (error) {
    // The file is missing or a link.
    if (['ENOENT', 'ENOTDIR', 'ELOOP'].includes((error as NodeJS.ErrnoException).code!)) return null
    throw error
  }
}

/**
 * Reads a note from the disk. Returns null for a missing file, a folder or a link, and throws if the file changes
 * meanwhile. It is synchronous because the index reads a vault note by note.
 */
export function readNoteForIndexing(
  path: string,
  readText = (file: number) => readableText(readFileSync(file)),
): ReadNote | null {
  const file = open(path)
  if (file === null) return null
  try {
    const before = fstatSync(file)
    if (!before.isFile()) return null
    const text = wordsOf(path, readText(file))
    const after = fstatSync(file)
    if (after.size !== before.size || after.mtimeMs !== before.mtimeMs)
      throw new Error('note-changed-during-index-read')
    return { text, modified: before.mtime.getTime(), version: versionOf(before) }
  } finally {
    closeSync(file)
  }
}

export function isUnchanged(path: string, { version }: Pick<ReadNote, 'version'>): boolean {
  const now = lstatSync(path, { throwIfNoEntry: false })
  return now !== undefined && versionOf(now) === version
}
