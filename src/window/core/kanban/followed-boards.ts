import { pathAfterMove } from '#shared/paths/index.ts'
import { endOfRename } from '../note-files/new-files.ts'
import { openEditorRegistry } from '../note-files/open-editor-registry.ts'
import { findAppBridge, requireAppBridge } from '../runtime/bridge.ts'

/** A board that stays the same while its file is renamed or moved. */
export interface FollowedBoard {
  readonly id: string
  path: string
  /** Of its file when it was last read or written. */
  version?: string
}

const boards = new Set<FollowedBoard>()
let isFollowing = false

export function followBoard(path: string): FollowedBoard {
  if (!isFollowing) {
    isFollowing = true
    findAppBridge()?.onNoteWritten?.((note) => {
      for (const board of boards) if (board.path === note.path) board.version = note.version
    })
  }
  for (const board of boards) if (board.path === path) return board
  const board: FollowedBoard = { id: crypto.randomUUID(), path }
  boards.add(board)
  return board
}

openEditorRegistry.register({
  path: () => null,
  pause() {},
  flush: async () => {},
  rename(from, to) {
    for (const board of boards) {
      const path = pathAfterMove(board.path, from, to)
      if (path === board.path) continue
      // The board that had this path is gone.
      for (const other of boards) if (other.path === path) boards.delete(other)
      board.path = path
    }
  },
})

/** If another program has moved the file of the known version, all windows are told before this ends. */
async function findMoved({ path, version }: FollowedBoard): Promise<void> {
  if (version) await requireAppBridge().readNoteText(path, { known: version })
}

/** Runs `work` with the board's path, and again if the board was just leaving that. */
export async function whereItIs<Result>(
  board: FollowedBoard,
  work: (path: string) => Promise<Result>,
): Promise<Result> {
  for (;;) {
    const { path } = board
    try {
      return await work(path)
    } catch (error) {
      await endOfRename(path)
      if (board.path === path) await findMoved(board).catch(() => {})
      if (board.path === path) throw error
    }
  }
}
