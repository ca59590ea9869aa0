import { brainstormBoardFile, brainstormController } from '#core/brainstorm/index.ts'
import type { BrainstormBoard, Point, Rectangle } from '#shared/brainstorm/index.ts'
import { stripKnownNoteSuffix, type NoteRecord } from '#core/note-files/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { boundsOf, rectCenter } from '../geometry/rectangles.ts'

/** What a board looks like from afar. */
export interface BoardSketchShapes {
  bounds: Rectangle
  cards: (Rectangle & { isFrame: boolean })[]
  edges: [from: Point, to: Point][]
}

interface BoardContents {
  nodeCount: number
  edgeCount: number
  /** Null for an empty board. */
  sketch: BoardSketchShapes | null
}

export interface BrainstormBoardSummary extends BoardContents {
  path: string
  exists: boolean
  title: string
  modified: Date | null
  /** The home board. */
  isDefault: boolean
  /** A copy that sync has made of a board which was changed in two places. */
  isConflict: boolean
}

/** In a small picture, more shapes can't be told apart. */
const MOST_SHAPES = 200

const isSyncConflictBoard = (path: string): boolean => /sync conflict/i.test(pathBaseName(path))

function contentsOf({ nodes, edges }: BrainstormBoard): BoardContents {
  const shown = nodes.slice(0, MOST_SHAPES)
  const centers = new Map(shown.map((node) => [node.id, rectCenter(node)]))
  const lines = edges.slice(0, MOST_SHAPES).flatMap(({ from, to, fromPoint, toPoint }): BoardSketchShapes['edges'] => {
    const [start, end] = [(from && centers.get(from)) || fromPoint, (to && centers.get(to)) || toPoint]
    return start && end ? [[start, end]] : []
  })
  const cards = shown.map(({ type, x, y, width, height }) => ({ x, y, width, height, isFrame: type === 'group' }))
  return {
    nodeCount: nodes.length,
    edgeCount: edges.length,
    sketch: cards.length ? { bounds: boundsOf(cards), cards, edges: lines } : null,
  }
}

/**
 * Board contents by path, valid while the file has the same date. They contain no words, since the user may lock a
 * protected board meanwhile.
 */
let known = new Map<string, { modified: number; contents: BoardContents }>()

async function readBoards(notes: readonly NoteRecord[]): Promise<typeof known> {
  const read: typeof known = new Map()
  const changed = notes.filter(({ path, modified }) => {
    const old = known.get(path)
    if (old?.modified !== +modified) return true
    read.set(path, old)
    return false
  })
  const boards = await brainstormController.readAll(changed.map(({ path }) => path))
  changed.forEach(({ path, modified }, at) =>
    read.set(path, { modified: +modified, contents: contentsOf(boards[at]!) }),
  )
  return (known = read)
}

export interface BoardSummaries {
  /** Also set if the home board doesn't exist yet. */
  home: BrainstormBoardSummary
  /** The newest first. */
  others: BrainstormBoardSummary[]
}

/** Null without a vault. */
export async function summarizeBoards(
  notes: readonly NoteRecord[],
  vaultPath: string | null,
): Promise<BoardSummaries | null> {
  const info = await brainstormController.getDefaultBoardInfo()
  if (!info || !vaultPath) return null
  const boards = await readBoards(notes)
  const summaries = notes.map(({ path, modified }): BrainstormBoardSummary => {
    const title = stripKnownNoteSuffix(pathBaseName(path))
    const { contents } = boards.get(path)!
    return { ...contents, path, title, modified, exists: true, isDefault: false, isConflict: isSyncConflictBoard(path) }
  })
  const listed = summaries.find(({ path }) => path === info.path)
  // A new one is not in the list yet.
  const contents =
    listed ??
    contentsOf(info.exists ? (await brainstormController.read(info.path)).board : brainstormBoardFile.createEmpty())
  const modified = listed?.modified ?? null
  return {
    home: { ...contents, ...info, title: 'Mind', modified, isDefault: true, isConflict: false },
    others: summaries
      .filter((summary) => summary !== listed)
      .sort((one, other) => Number(other.modified) - Number(one.modified)),
  }
}
