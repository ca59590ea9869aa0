import {
  ANCHOR_SIDES,
  BRAINSTORM_CARD_TYPES,
  clampZoom,
  newEdgeId,
  newNodeId,
  type BrainstormBoard,
  type BrainstormEdge,
  type BrainstormNode,
  type BrainstormRef,
  type Point,
} from './board.ts'
import { normalizeBoardRef } from './board-refs.ts'

type Members = Record<string, unknown>

const membersOf = (value: unknown): Members | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Members) : null

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const numberOr = (value: unknown, other: number) => (Number.isFinite(value) ? (value as number) : other)
const nonEmpty = (value: unknown) => (typeof value === 'string' && value ? value : undefined)
const oneOf = <Choice extends string>(value: unknown, choices: readonly Choice[]) =>
  choices.find((choice) => choice === value)

/** Files have no members without a value, and neither have boards: so they can be compared. */
export function withoutAbsent<Item extends object>(item: Item): Item {
  for (const key in item) if (item[key] === undefined) delete item[key]
  return item
}

function pointOf(value: unknown): Point | undefined {
  const { x, y } = membersOf(value) ?? {}
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : undefined
}

function refOf(value: unknown, vault: string | null): BrainstormRef | undefined {
  const ref = membersOf(value)
  if (!ref) return undefined
  const [vaultPath, path] = [nonEmpty(ref['vaultPath']), nonEmpty(ref['path'])]
  const [attachmentId, url] = [nonEmpty(ref['attachmentId']), nonEmpty(ref['url'])]
  return normalizeBoardRef(withoutAbsent({ vaultPath, path, attachmentId, url }) as BrainstormRef, vault)
}

function nodeOf(value: unknown, vault: string | null): BrainstormNode | null {
  const node = membersOf(value)
  const type = oneOf(node?.['type'], BRAINSTORM_CARD_TYPES)
  if (!node || !type) return null
  return withoutAbsent({
    id: nonEmpty(node['id']) ?? newNodeId(),
    type,
    x: numberOr(node['x'], 0),
    y: numberOr(node['y'], 0),
    width: Math.max(120, numberOr(node['width'], 240)),
    height: Math.max(90, numberOr(node['height'], 160)),
    title: nonEmpty(node['title']),
    text: typeof node['text'] === 'string' ? node['text'] : undefined,
    ref: refOf(node['ref'], vault),
    parentFrameId: nonEmpty(node['parentFrameId']),
    createdAt: nonEmpty(node['createdAt']),
    updatedAt: nonEmpty(node['updatedAt']),
  } as BrainstormNode)
}

function edgeOf(value: unknown): BrainstormEdge | null {
  const edge = membersOf(value)
  if (!edge) return null
  return withoutAbsent({
    id: nonEmpty(edge['id']) ?? newEdgeId(),
    from: nonEmpty(edge['from']),
    to: nonEmpty(edge['to']),
    fromPoint: pointOf(edge['fromPoint']),
    toPoint: pointOf(edge['toPoint']),
    fromAnchor: oneOf(edge['fromAnchor'], ANCHOR_SIDES),
    toAnchor: oneOf(edge['toAnchor'], ANCHOR_SIDES),
    label: nonEmpty(edge['label']),
    createdAt: nonEmpty(edge['createdAt']),
  } as BrainstormEdge)
}

/** Drops what names a card that is not there. Items without such a fault stay the same objects. */
export function withSoundLinks<Board extends Pick<BrainstormBoard, 'nodes' | 'edges'>>(board: Board): Board {
  const ids = new Set(board.nodes.map(({ id }) => id))
  const frames = new Set(board.nodes.filter(({ type }) => type === 'group').map(({ id }) => id))
  const nodes = board.nodes.map((node) => {
    const { parentFrameId, ...free } = node
    return !parentFrameId || (frames.has(parentFrameId) && parentFrameId !== node.id) ? node : free
  })
  const edges = board.edges.flatMap((edge) => {
    const { from, to } = edge
    const [isFromLost, isToLost] = [from && !ids.has(from), to && !ids.has(to)]
    const sound = { ...edge }
    if (isFromLost) delete sound.from
    if (isToLost) delete sound.to
    if ((!sound.from && !sound.fromPoint) || (!sound.to && !sound.toPoint)) return []
    return isFromLost || isToLost ? sound : edge
  })
  return { ...board, nodes, edges }
}

/** Null for a value that is no board. What is unknown or broken within one is left out or gets its default. */
export function normalizeBoard(value: unknown, vault: string | null): BrainstormBoard | null {
  const board = membersOf(value)
  if (board?.['type'] !== 'yorv-brainstorm' || board['version'] !== 1) return null
  const { x, y, zoom } = membersOf(board['viewport']) ?? {}
  return withSoundLinks({
    type: 'yorv-brainstorm',
    version: 1,
    nodes: listOf(board['nodes']).flatMap((node) => nodeOf(node, vault) ?? []),
    edges: listOf(board['edges']).flatMap((edge) => edgeOf(edge) ?? []),
    viewport: { x: numberOr(x, 0), y: numberOr(y, 0), zoom: clampZoom(numberOr(zoom, 1)) },
  })
}
