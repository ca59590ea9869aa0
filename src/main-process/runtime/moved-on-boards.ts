import {
  forwardSlashPath,
  isAtOrBelow,
  isBoardPath,
  pathAfterMove,
  pathBelow,
  stripLockedSuffix,
} from '#shared/paths/index.ts'
import { NOTE_LOCKED, NOTE_MISSING } from '#shared/notes/index.ts'
import { errorCode } from '#shared/result.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { IndexDatabase } from '../database/index.ts'
import { rewriteNote } from '../vault/note-texts/index.ts'

// The cards of a board name their files by path. A board that is locked or can't be saved gets the new paths later, so
// the moves that it lacks are stored as a preference.

const PREFERENCE = 'movesForBoards'
/** Only locked boards need old moves. */
const MOST_MOVES = 1000

interface Given {
  index: Pick<IndexDatabase, 'getDb' | 'getPreference' | 'storePreference'>
  getVaultPath(): string | null
}

interface Waiting {
  /** Old and new paths, in the order of the moves. */
  moves: [from: string, to: string][]
  /** The boards, each with the place of the first move that it lacks. */
  boards: Record<string, number>
}

const inTurn = createSerialQueue()

function readWaiting({ index }: Given): Waiting {
  const stored = index.getPreference(PREFERENCE)
  return stored ? (JSON.parse(stored) as Waiting) : { moves: [], boards: {} }
}

async function storeWaiting({ index }: Given, { moves, boards }: Waiting): Promise<void> {
  const first = Math.max(Math.min(moves.length, ...Object.values(boards)), moves.length - MOST_MOVES)
  const kept: Waiting = { moves: moves.slice(first), boards: {} }
  for (const [path, place] of Object.entries(boards)) kept.boards[path] = Math.max(place - first, 0)
  await index.storePreference(PREFERENCE, kept.moves.length ? JSON.stringify(kept) : '')
}

function findBoards({ index }: Given, vault: string): string[] {
  const ending = index.getDb().prepare<[], string>("SELECT path FROM notes WHERE path LIKE '%.brain%'").pluck()
  return ending.all().filter((path) => isBoardPath(stripLockedSuffix(path)) && isAtOrBelow(path, vault))
}

/** In a board only references have these members. Its texts can't match, since quotes are escaped in them. */
const REFERENCE = /"(vaultPath|path)"(\s*:\s*)("(?:[^"\\]|\\.)*")/g

/** Changes nothing else in the board's text. */
function withMovedFiles(text: string, moves: Waiting['moves'], vault: string): string {
  const inVault = (path: string) => pathBelow(path, vault) ?? path.replace(/^\/+/, '')
  return text.replace(REFERENCE, (whole, key: string, colon: string, stored: string) => {
    const path = inVault(forwardSlashPath(JSON.parse(stored) as string))
    // A card goes on naming a note as it did before the note was protected.
    const name = stripLockedSuffix(path)
    const moved = moves.reduce(
      (at, [from, to]) => pathAfterMove(at, stripLockedSuffix(inVault(from)), stripLockedSuffix(inVault(to))),
      name,
    )
    return moved === name ? whole : `"${key}"${colon}${JSON.stringify(`/${moved}${path.slice(name.length)}`)}`
  })
}

async function updateBoards(given: Given, vault: string, { moves, boards }: Waiting): Promise<void> {
  for (const [path, first] of Object.entries(boards)) {
    // Boards of another vault wait until that is open.
    if (!isAtOrBelow(path, vault)) continue
    try {
      await rewriteNote(path, (text) => withMovedFiles(text, moves.slice(first), vault))
      delete boards[path]
    } catch (error) {
      const code = errorCode(error)
      if (code === NOTE_MISSING) delete boards[path]
      else if (code !== NOTE_LOCKED) console.error('[boards] a moved file could not be followed:', path, error)
    }
  }
  await storeWaiting(given, { moves, boards })
}

const logFailure = (error: unknown) => console.error('[boards] moved files could not be followed:', error)

/** Gives the boards the new path of a file or folder that has been moved. Never rejects. */
export const followMoveOnBoards = (given: Given, from: string, to: string): Promise<void> =>
  inTurn(async () => {
    const vault = forwardSlashPath(given.getVaultPath() ?? '')
    if (!vault || !isAtOrBelow(from, vault) || !isAtOrBelow(to, vault)) return
    const isSameFile = stripLockedSuffix(from) === stripLockedSuffix(to)
    const { moves, boards } = readWaiting(given)
    // Protecting a folder replaces each of its files.
    if (isSameFile && !moves.length) return
    const waiting: Waiting = { moves, boards: {} }
    for (const path in boards) waiting.boards[pathAfterMove(path, from, to)] = boards[path]!
    if (!isSameFile) {
      for (const path of findBoards(given, vault)) waiting.boards[path] ??= moves.length
      moves.push([from, to])
    }
    if (!Object.keys(waiting.boards).length) return
    // Stored before, in case the program ends meanwhile.
    await storeWaiting(given, waiting)
    await updateBoards(given, vault, waiting)
  }).catch(logFailure)

/** For boards that could not be changed when a file was moved. Never rejects. */
export const followEarlierMovesOnBoards = (given: Given): Promise<void> =>
  inTurn(async () => {
    const vault = forwardSlashPath(given.getVaultPath() ?? '')
    const waiting = readWaiting(given)
    if (vault && waiting.moves.length) await updateBoards(given, vault, waiting)
  }).catch(logFailure)
