const spare = 12

/** The rows to draw: those in view and some beyond, in steps, so that a small scroll draws nothing anew. */
export function rowsInView(scrolled: number, height: number, row: number): { first: number; last: number } {
  const step = spare / 2
  const top = Math.floor(scrolled / row / step) * step
  return { first: Math.max(0, top - step), last: top + Math.ceil(height / row / step) * step + spare }
}
