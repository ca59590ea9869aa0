export interface Spot {
  left: number
  right: number
  top: number
  bottom: number
}

/**
 * The position of a floating element: below or above its anchor and aligned to its start or end, beside it, or at a
 * point.
 */
export type Side = 'below' | 'below-end' | 'middle' | 'beside'

export const pointSpot = (x: number, y: number): Spot => ({ left: x, right: x, top: y, bottom: y })

const gap = 6
const margin = 8

const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high))

/**
 * Returns the top left corner of a floating element of this size. It stays inside the window, and changes sides if
 * there is no room. `backwards` is true in right-to-left languages.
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

/** Positions an element that has `position: fixed`. */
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
