import { newNodeId, type BrainstormBoard, type BrainstormEdge, type BrainstormNode } from './board.ts'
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

const byId = <One extends Item>(items: readonly One[]) => new Map(items.map((item) => [item.id, item]))

/** What one side has removed is gone, unless the other has changed it. */
function mergeItems<One extends Item>(base: readonly One[], ours: readonly One[], theirs: readonly One[]): One[] {
  const [old, mine, other] = [byId(base), byId(ours), byId(theirs)]
  const kept = ours.flatMap((item) => {
    const their = other.get(item.id)
    if (their) return mergeItem(old.get(item.id), item, their)
    return isSame(old.get(item.id), item) ? [] : item
  })
  return kept.concat(theirs.filter((item) => !mine.has(item.id) && !isSame(old.get(item.id), item)))
}

/** Whether both sides have written, and ours lacks what theirs says. */
const isLost = (before = '', ours = '', theirs = '') => ours !== before && theirs !== before && !ours.includes(theirs)

/** Cards whose words both sides have written: theirs, to be put beside ours. */
function otherCards(base: BrainstormBoard, ours: BrainstormBoard, theirs: BrainstormBoard): BrainstormNode[] {
  const [old, mine] = [byId(base.nodes), byId(ours.nodes)]
  return theirs.nodes.flatMap((node) => {
    const [before, written] = [old.get(node.id), mine.get(node.id)]
    const isWritten = (key: 'title' | 'text') => isLost(before?.[key], written?.[key], node[key])
    if (!written || !(isWritten('title') || isWritten('text'))) return []
    return { ...node, id: newNodeId(), x: node.x + 40, y: node.y + 40 }
  })
}

/** An edge has room for the labels of both sides. */
function mergeEdges(base: BrainstormBoard, ours: BrainstormBoard, theirs: BrainstormBoard): BrainstormEdge[] {
  const [old, mine, other] = [byId(base.edges), byId(ours.edges), byId(theirs.edges)]
  return mergeItems(base.edges, ours.edges, theirs.edges).map((edge) => {
    const [label, their] = [mine.get(edge.id)?.label, other.get(edge.id)?.label]
    return isLost(old.get(edge.id)?.label, label, their)
      ? { ...edge, label: label ? `${label} / ${their}` : their! }
      : edge
  })
}

/** Brings together what two sides have made of one board, card by card and edge by edge. */
export function mergeBoards(base: BrainstormBoard, ours: BrainstormBoard, theirs: BrainstormBoard): BrainstormBoard {
  const nodes = mergeItems(base.nodes, ours.nodes, theirs.nodes)
  return withSoundLinks({
    ...ours,
    nodes: nodes.concat(otherCards(base, ours, theirs)),
    edges: mergeEdges(base, ours, theirs),
    viewport: isSame(base.viewport, ours.viewport) ? theirs.viewport : ours.viewport,
  })
}
