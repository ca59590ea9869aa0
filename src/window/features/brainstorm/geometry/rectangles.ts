import type { Point, Rectangle } from '#shared/brainstorm/index.ts'

export const rectFromPoints = (one: Point, other: Point): Rectangle => ({
  x: Math.min(one.x, other.x),
  y: Math.min(one.y, other.y),
  width: Math.abs(other.x - one.x),
  height: Math.abs(other.y - one.y),
})

/** Rectangles that only touch do not. */
export const rectsIntersect = (one: Rectangle, other: Rectangle): boolean =>
  other.x < one.x + one.width &&
  other.x + other.width > one.x &&
  other.y < one.y + one.height &&
  other.y + other.height > one.y

/** Whether the point is in the rectangle or on its border. */
export const rectContainsPoint = ({ x, y, width, height }: Rectangle, point: Point): boolean =>
  x <= point.x && point.x <= x + width && y <= point.y && point.y <= y + height

export const rectCenter = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 })

/** The smallest rectangle around at least one. */
export function boundsOf(rectangles: readonly Rectangle[]): Rectangle {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, width, height } of rectangles) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}
