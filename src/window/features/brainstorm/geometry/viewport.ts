import {
  clampZoom,
  type BrainstormNode,
  type BrainstormViewport,
  type Point,
  type Rectangle,
} from '#shared/brainstorm/index.ts'
import { boundsOf } from './rectangles.ts'

interface Size {
  width: number
  height: number
}

/** For each turn of the wheel. */
export const WHEEL_ZOOM_FACTORS = { in: 1.02, out: 0.98 }
export const BUTTON_ZOOM_FACTORS = { in: 1.045, out: 0.9625 }

/** The point of the board under a point of the window, given the place of the element that shows the board. */
export function screenToBoard(client: Point, area: Point, { x, y, zoom }: BrainstormViewport): Point {
  return { x: (client.x - area.x - x) / zoom, y: (client.y - area.y - y) / zoom }
}

export function viewportCenterInBoard({ x, y, zoom }: BrainstormViewport, area?: Size): Point {
  return area ? { x: (area.width / 2 - x) / zoom, y: (area.height / 2 - y) / zoom } : { x: 160, y: 160 }
}

/** What lies under the given point of the element stays there. */
export function zoomAt({ x, y, zoom }: BrainstormViewport, point: Point, factor: number): BrainstormViewport {
  const next = clampZoom(zoom * factor)
  return {
    x: point.x - ((point.x - x) / zoom) * next,
    y: point.y - ((point.y - y) / zoom) * next,
    zoom: next,
  }
}

/** For a wheel that counts pixels, lines or pages. */
const PIXELS = [1, 16, 240]

/** In pixels. */
export function wheelDelta({ deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>): Point {
  const factor = PIXELS[deltaMode] ?? 1
  return { x: deltaX * factor, y: deltaY * factor }
}

/** Shows all cards, in the middle of the element. */
export function fitBoard(cards: readonly BrainstormNode[], area?: Size): BrainstormViewport {
  if (!area || !cards.length) return { x: 0, y: 0, zoom: 1 }
  const bounds: Rectangle = boundsOf(cards)
  const [width, height] = [Math.max(1, bounds.width), Math.max(1, bounds.height)]
  const zoom = clampZoom(Math.min((area.width - 160) / width, (area.height - 140) / height, 1.2))
  return {
    x: area.width / 2 - (bounds.x + width / 2) * zoom,
    y: area.height / 2 - (bounds.y + height / 2) * zoom,
    zoom,
  }
}
