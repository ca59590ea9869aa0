export interface Point {
  x: number
  y: number
}

/** Shows the point p of the graph at (x + k·p.x, y + k·p.y). */
export interface Camera extends Point {
  k: number
}

export interface Size {
  width: number
  height: number
}

const NEAREST = 12
const FARTHEST = 0.05
const FIT_AT_MOST = 2.5
const MARGIN = 80

export const toGraph = ({ x, y, k }: Camera, point: Point): Point => ({ x: (point.x - x) / k, y: (point.y - y) / k })

/** Zooms by a factor; what is at `point` on the screen stays there. */
export function zoomAt(camera: Camera, factor: number, point: Point): Camera {
  // A large graph is fitted from farther away than the wheel goes.
  const k = Math.min(NEAREST, Math.max(Math.min(FARTHEST, camera.k), camera.k * factor))
  const fixed = toGraph(camera, point)
  return { x: point.x - fixed.x * k, y: point.y - fixed.y * k, k }
}

export const centeredOn = (point: Point, k: number, { width, height }: Size): Camera => ({
  x: width / 2 - point.x * k,
  y: height / 2 - point.y * k,
  k,
})

/** Shows all visible nodes with a margin. Null if there are none. */
export function cameraForAll(
  positions: Float32Array,
  visible: Uint8Array,
  size: Size,
  margin = MARGIN,
  nearest = FIT_AT_MOST,
): Camera | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (let node = 0; node < visible.length; node++) {
    if (!visible[node]) continue
    const [x, y] = [positions[2 * node]!, positions[2 * node + 1]!]
    left = Math.min(left, x)
    right = Math.max(right, x)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y)
  }
  if (left === Infinity) return null
  const width = Math.max(size.width - 2 * margin, 1)
  const height = Math.max(size.height - 2 * margin, 1)
  const k = Math.min(width / (right - left || 1), height / (bottom - top || 1), nearest)
  return centeredOn({ x: (left + right) / 2, y: (top + bottom) / 2 }, k, size)
}

/** A step of a transition. Every note moves along a straight line. */
export const between = (from: Camera, to: Camera, part: number): Camera => ({
  x: from.x + (to.x - from.x) * part,
  y: from.y + (to.y - from.y) * part,
  k: from.k + (to.k - from.k) * part,
})
