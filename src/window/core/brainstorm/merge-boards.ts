import { newNodeId, type BrainstormBoard, type BrainstormNode } from './board.ts'
import { withoutAbsent, withSoundLinks } from './normalize-board.ts'

interface Item {
  id: string
}

export const isSame = (one: unknown, other: unknown): boolean =>
  one === other || JSON.stringify(one) === JSON.stringify(other)

/** Members that only one side has changed are that side's; of those that both have changed, ours count. */
function mergeItem<One extends Item>(base: One | undefined, ours: One, theirs: One): One {
  if (base && isSame(base, theirs)) return ours
  if (isSame(base, ours)) return theirs
  const merged = { ...theirs }
  for (const key of Object.keys({ ...base, ...ours }) as (keyof One)[]) {
    if (!isSame(base?.[key], ours[key])) merged[key] = ours[key]
  }
  return withoutAbsent(merged)
}

/** What one side has removed is gone, unless the other has changed it. */
function mergeItems<One extends Item>(base: readonly One[], ours: readonly One[], theirs: readonly One[]): One[] {
  const byId = (items: readonly One[]) => new Map(items.map((item) => [item.id, item]))
  const [old, mine, other] = [byId(base), byId(ours), byId(theirs)]
  const kept = ours.flatMap((item) => {
    const their = other.get(item.id)
    if (their) return mergeItem(old.get(item.id), item, their)
    return isSame(old.get(item.id), item) ? [] : item
  })
  return kept.concat(theirs.filter((item) => !mine.has(item.id) && !isSame(old.get(item.id), item)))
}

/** Cards whose text both sides have written: theirs, to be put beside ours. */
function otherTexts(base: BrainstormBoard, ours: BrainstormBoard, theirs: BrainstormBoard): BrainstormNode[] {
  const textOf = (board: BrainstormBoard) => new Map(board.nodes.map(({ id, text = '' }) => [id, text]))
  const [old, mine] = [textOf(base), textOf(ours)]
  return theirs.nodes.flatMap((node) => {
    const { id, text = '', x, y } = node
    const [before, written] = [old.get(id) ?? '', mine.get(id)]
    if (written === undefined || written === before || text === before || written.includes(text)) return []
    return { ...node, id: newNodeId(), x: x + 40, y: y + 40 }
  })
}

/** Brings together what two sides have made of one board, card by card and edge by edge. */
export function mergeBoards(base: BrainstormBoard, ours: BrainstormBoard, theirs: BrainstormBoard): BrainstormBoard {
  const nodes = mergeItems(base.nodes, ours.nodes, theirs.nodes)
  return withSoundLinks({
    ...ours,
    nodes: nodes.concat(otherTexts(base, ours, theirs)),
    edges: mergeItems(base.edges, ours.edges, theirs.edges),
    viewport: isSame(base.viewport, ours.viewport) ? theirs.viewport : ours.viewport,
  })
}
