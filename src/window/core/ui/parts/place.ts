export interface Spot {
  left: number
  right: number
  top: number
  bottom: number
}

/** Where a floating part belongs: below (or above) what opened it, from its start or its end, beside it, or at a point. */
export type Side = 'below' | 'below-end' | 'middle' | 'beside'

export const pointSpot = (x: number, y: number): Spot => ({ left: x, right: x, top: y, bottom: y })

const gap = 6
const margin = 8

const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high))

/**
 * The corner at which a part of this size stands, inside the window: it changes sides where there is no room.
 * `backwards` is true where text runs from right to left.
 */
export function cornerFor(
  size: { width: number; height: number },
  spot: Spot,
  side: Side,
  room: { width: number; height: number },
  backwards = false,
): { x: number; y: number } {
  const away = spot.left === spot.right && spot.top === spot.bottom ? 0 : gap
  const lastX = room.width - size.width - margin
  const lastY = room.height - size.height - margin

  if (side === 'beside') {
    const after = spot.right - 2
    const before = spot.left - size.width + 2
    const x = backwards ? (before >= margin ? before : after) : after <= lastX ? after : before
    return { x: between(margin, x, lastX), y: between(margin, spot.top - 5, lastY) }
  }

  const below = spot.bottom + away
  const above = spot.top - away - size.height
  const y = below <= lastY || above < margin ? below : above
  const start = backwards === (side === 'below-end') ? spot.left : spot.right - size.width
  const x = side === 'middle' ? (spot.left + spot.right - size.width) / 2 : start
  return { x: between(margin, x, lastX), y: between(margin, y, lastY) }
}

/** Moves a part that has `position: fixed` to its spot. */
export function place(part: HTMLElement, spot: Spot, side: Side) {
  const { x, y } = cornerFor(
    { width: part.offsetWidth, height: part.offsetHeight },
    spot,
    side,
    { width: innerWidth, height: innerHeight },
    document.documentElement.dir === 'rtl',
  )
  part.style.left = `${Math.round(x)}px`
  part.style.top = `${Math.round(y)}px`
}
