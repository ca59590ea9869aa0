import { createStore } from 'zustand'
import type { BrainstormViewport, Point, Rectangle } from '#shared/brainstorm/index.ts'
import { holdTurns } from '../cards/in-turn.ts'
import type { BoardDocument } from '../document/board-document.ts'
import { boundsOf, rectsIntersect } from '../geometry/rectangles.ts'
import {
  BUTTON_ZOOM_FACTORS,
  fitBoard,
  screenToBoard,
  viewportCenterInBoard,
  WHEEL_ZOOM_FACTORS,
  wheelDelta,
  zoomAt,
} from '../geometry/viewport.ts'

export type Pointer = Pick<MouseEvent, 'clientX' | 'clientY'>

interface Size {
  width: number
  height: number
}

interface CameraState {
  viewport: BrainstormViewport
  /** Cards outside of it are not mounted. It changes in steps, not with every pixel. */
  rendered: Rectangle
  isMoving: boolean
  /** Follows the zoom when it rests, for what takes its time: the width of edges, and whether cards show their text. */
  restingZoom: number
}

const REST_MS = 300

/** What is visible, and a third of it more on each side. */
function areaAround({ x, y, zoom }: BrainstormViewport, { width, height }: Size): Rectangle {
  return {
    x: (-x - width / 3) / zoom,
    y: (-y - height / 3) / zoom,
    width: (width * 5) / 3 / zoom,
    height: (height * 5) / 3 / zoom,
  }
}

/** Which part of a board an editor shows. */
export class BoardCamera {
  readonly store
  #element: HTMLElement | null = null
  #document: BoardDocument
  #resting: ReturnType<typeof setTimeout> | undefined

  constructor(document: BoardDocument) {
    this.#document = document
    const { viewport } = document.board
    const rendered = areaAround(viewport, { width: innerWidth, height: innerHeight })
    this.store = createStore<CameraState>(() => ({ viewport, rendered, isMoving: false, restingZoom: viewport.zoom }))
  }

  /** The element that shows the board. */
  get element(): HTMLElement | null {
    return this.#element
  }

  attach(element: HTMLElement): void {
    this.#element = element
    this.#showFirstCard()
    this.updateRendered()
  }

  /** On a board that nobody has moved yet, it would lie under the tray. */
  #showFirstCard(): void {
    const { nodes, viewport } = this.#document.board
    const isMoved = viewport.x !== 0 || viewport.y !== 0 || viewport.zoom !== 1
    if (isMoved || !nodes.length || this.viewport !== viewport) return
    const { x, y } = boundsOf(nodes)
    const [first] = nodes
    this.store.setState({ viewport: this.#revealing({ ...first!, x, y }) })
  }

  get viewport(): BrainstormViewport {
    return this.store.getState().viewport
  }

  get #size(): Size | undefined {
    const { clientWidth: width = 0, clientHeight: height = 0 } = this.#element ?? {}
    return width && height ? { width, height } : undefined
  }

  /** The document keeps it, too, so that the board opens again at the same place. */
  show(viewport: BrainstormViewport): void {
    this.store.setState({ viewport, isMoving: true })
    this.updateRendered()
    this.#document.update((board) => ({ ...board, viewport }))
    holdTurns(true)
    clearTimeout(this.#resting)
    this.#resting = setTimeout(this.rest, REST_MS)
  }

  rest = (): void => {
    clearTimeout(this.#resting)
    this.store.setState({ isMoving: false, restingZoom: this.viewport.zoom })
    this.updateRendered()
    holdTurns(false)
  }

  updateRendered = (): void => {
    const size = this.#size
    if (!size) return
    const { viewport, rendered, isMoving } = this.store.getState()
    const { x, y, zoom } = viewport
    const [left, top, width, height] = [-x / zoom, -y / zoom, size.width / zoom, size.height / zoom]
    const isInside =
      left >= rendered.x &&
      top >= rendered.y &&
      left + width <= rendered.x + rendered.width &&
      top + height <= rendered.y + rendered.height
    if (!isInside || (!isMoving && rendered.width > width * 3))
      this.store.setState({ rendered: areaAround(viewport, size) })
  }

  toBoard = ({ clientX, clientY }: Pointer): Point => {
    const { left = 0, top = 0 } = this.#element?.getBoundingClientRect() ?? {}
    return screenToBoard({ x: clientX, y: clientY }, { x: left, y: top }, this.viewport)
  }

  get center(): Point {
    return viewportCenterInBoard(this.viewport, this.#size)
  }

  /** The part of the element that the tray leaves free: beside it, or above it in a narrow window. */
  get #freeArea(): Rectangle | undefined {
    const size = this.#size
    const tray = this.#element?.parentElement?.querySelector<HTMLElement>('[data-brainstorm-tray]')
    if (!size || !tray) return size && { x: 0, y: 0, ...size }
    const { offsetLeft, offsetTop, offsetWidth } = tray
    if (offsetWidth > size.width / 2) return { x: 0, y: 0, width: size.width, height: offsetTop }
    if (offsetLeft > size.width / 2) return { x: 0, y: 0, width: offsetLeft, height: size.height }
    const x = offsetLeft + offsetWidth
    return { x, y: 0, width: size.width - x, height: size.height }
  }

  fit = (): void => {
    const free = this.#freeArea
    const { x, y, zoom } = fitBoard(this.#document.board.nodes, free)
    this.show({ x: x + (free?.x ?? 0), y: y + (free?.y ?? 0), zoom })
  }

  /** Whether a part of the card is in view. */
  shows = ({ x, y, width, height }: Rectangle): boolean => {
    const free = this.#freeArea
    const { viewport: from } = this
    const { zoom } = from
    const drawn = { x: from.x + x * zoom, y: from.y + y * zoom, width: width * zoom, height: height * zoom }
    return !free || rectsIntersect(free, drawn)
  }

  /** New cards have fixed places on the board, which may lie anywhere by now. */
  reveal(card: Rectangle): void {
    const viewport = this.#revealing(card)
    if (viewport !== this.viewport) this.show(viewport)
  }

  #revealing(card: Rectangle): BrainstormViewport {
    const free = this.#freeArea
    const { viewport } = this
    if (!free) return viewport
    const shift = (axis: 'x' | 'y', size: 'width' | 'height', margin: number) => {
      const start = viewport[axis] + card[axis] * viewport.zoom
      const most = free[axis] + free[size] - 32 - card[size] * viewport.zoom
      return Math.max(free[axis] + margin, Math.min(start, most)) - start
    }
    const [x, y] = [shift('x', 'width', 32), shift('y', 'height', 72)]
    return x || y ? { ...viewport, x: viewport.x + x, y: viewport.y + y } : viewport
  }

  #zoomBy(factor: number): void {
    const { width, height } = this.#size ?? { width: 0, height: 0 }
    this.show(zoomAt(this.viewport, { x: width / 2, y: height / 2 }, factor))
  }
  zoomIn = (): void => this.#zoomBy(BUTTON_ZOOM_FACTORS.in)
  zoomOut = (): void => this.#zoomBy(BUTTON_ZOOM_FACTORS.out)

  /** Zooms with Ctrl, and else pans. */
  turn(event: WheelEvent): void {
    const { viewport } = this
    const delta = wheelDelta(event)
    if (event.ctrlKey || event.metaKey) {
      const { left, top } = this.#element!.getBoundingClientRect()
      const factor = delta.y > 0 ? WHEEL_ZOOM_FACTORS.out : WHEEL_ZOOM_FACTORS.in
      this.show(zoomAt(viewport, { x: event.clientX - left, y: event.clientY - top }, factor))
      return
    }
    const isSideways = event.shiftKey && Math.abs(delta.x) < 1
    const { x, y } = isSideways ? { x: delta.y, y: 0 } : delta
    this.show({ ...viewport, x: viewport.x - x, y: viewport.y - y })
  }
}
