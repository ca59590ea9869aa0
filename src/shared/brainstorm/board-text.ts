import { StoredText } from '#shared/notes/index.ts'
import type { BrainstormBoard } from './board.ts'
import { normalizeBoardRef } from './board-refs.ts'
import { mergeBoards } from './merge-boards.ts'
import { normalizeBoard } from './normalize-board.ts'

/** Returns null for the text of another file. Throws if the text is no JSON. */
export const parseBoard = (stored: string, vault: string | null): BrainstormBoard | null =>
  normalizeBoard(JSON.parse(new StoredText(stored).text), vault)

export const serializeBoard = (board: BrainstormBoard, vault: string | null): string =>
  JSON.stringify(
    { ...board, nodes: board.nodes.map((node) => ({ ...node, ref: normalizeBoardRef(node.ref, vault) })) },
    null,
    2,
  )

/** Merges what two devices have made of a board. Returns null if one of the texts can't be read as a board. */
export function mergeBoardTexts(base: string, ours: string, theirs: string): string | null {
  try {
    const [old, mine, other] = [base, ours, theirs].map((text) => parseBoard(text, null))
    return old && mine && other ? serializeBoard(mergeBoards(old, mine, other), null) : null
  } catch {
    return null
  }
}
