export const BRAINSTORM_CARD_TYPES = ['text', 'note', 'image', 'voice', 'excalidraw', 'link', 'group'] as const

/** A "group" is a frame around other cards. */
export type BrainstormCardType = (typeof BRAINSTORM_CARD_TYPES)[number]

/** When a side is chosen automatically, an earlier one in this list wins. */
export const ANCHOR_SIDES = ['right', 'left', 'top', 'bottom'] as const
export type AnchorSide = (typeof ANCHOR_SIDES)[number]

export interface Point {
  x: number
  y: number
}

export interface Rectangle extends Point {
  width: number
  height: number
}

/** What a card points at. */
export interface BrainstormRef {
  /** Relative to the vault, with a slash in front. */
  vaultPath?: string
  /** The path of a file outside the vault. */
  path?: string
  attachmentId?: string
  url?: string
}

export interface BrainstormNode extends Rectangle {
  id: string
  type: BrainstormCardType
  title?: string
  text?: string
  ref?: BrainstormRef
  /** The frame that holds the card. */
  parentFrameId?: string
  createdAt?: string
  updatedAt?: string
}

/** Each end is a card or a free point. */
export interface BrainstormEdge {
  id: string
  from?: string
  to?: string
  fromPoint?: Point
  toPoint?: Point
  fromAnchor?: AnchorSide
  toAnchor?: AnchorSide
  label?: string
  createdAt?: string
}

/** A point of the board is drawn at its place times `zoom`, plus the offset. */
export interface BrainstormViewport extends Point {
  zoom: number
}

export const clampZoom = (zoom: number): number => Math.max(0.15, Math.min(3, zoom))

export interface BrainstormBoard {
  type: 'yorv-brainstorm'
  version: 1
  nodes: BrainstormNode[]
  edges: BrainstormEdge[]
  viewport: BrainstormViewport
}

/** A card to be added, which gets its id and times then. */
export type BrainstormCardInput = Pick<BrainstormNode, 'type' | 'title' | 'text' | 'ref' | 'parentFrameId'> &
  Partial<Rectangle>

/** The distance in both directions between cards that are added at the same place. */
export const CARD_STEP = 36

/** Moves new cards aside, all by the same distance, if they would hide the present ones. */
export function besideOthers(cards: readonly BrainstormNode[], present: readonly BrainstormNode[]): BrainstormNode[] {
  const isNear = (one: number, other: number) => Math.abs(one - other) < CARD_STEP / 2
  const isTaken = (card: BrainstormNode, by: number) =>
    present.some((other) => {
      const [x, y] = [card.x + by - other.x, card.y + by - other.y]
      if (isNear(x, 0) && isNear(y, 0)) return true
      // A frame lies behind other cards, which would hide its name.
      const mayHide = card.type === 'group' && other.type !== 'group'
      return mayHide && x > -card.width && x < other.width && y > -CARD_STEP && y < other.height
    })
  let distance = 0
  while (cards.some((card) => isTaken(card, distance))) distance += CARD_STEP
  return cards.map((card) => ({ ...card, x: card.x + distance, y: card.y + distance }))
}

export const newNodeId = (): string => `node-${crypto.randomUUID()}`
export const newEdgeId = (): string => `edge-${crypto.randomUUID()}`
