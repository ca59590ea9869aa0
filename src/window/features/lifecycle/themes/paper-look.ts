/** In degrees, one after the other. */
const STICKY_TILTS = [1, -0.8, 1.5, -1.2, 0.6, -1.5, 0.9, -0.4]
const PAPER_TILTS = [-1.2, 0.8, -0.5, 1.5, -1, 0.3, 1.2, -0.8, 0.6, -1.5, 1, -0.3]
const STICKY_COLORS = ['sticky-yellow', 'sticky-blue', 'sticky-pink', 'sticky-green']

const inCycle = <Value>(cycle: readonly Value[], place: number): Value => cycle[place % cycle.length]!

export const stickyLook = (place: number) => ({
  tilt: inCycle(STICKY_TILTS, place),
  color: inCycle(STICKY_COLORS, place),
})
export const paperTilt = (place: number): number => inCycle(PAPER_TILTS, place)

/** Paper yellows within days. */
export function paperAgeClass(days: number): string {
  if (days <= 1) return 'paper-age-1'
  return days <= 3 ? `paper-age-${days}` : 'paper-age-4'
}
