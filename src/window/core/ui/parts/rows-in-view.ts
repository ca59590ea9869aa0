const spare = 12

/** The rows to render: the visible ones and some more, rounded, so that a small scroll renders nothing again. */
export function rowsInView(scrolled: number, height: number, row: number): { first: number; last: number } {
  const step = spare / 2
  const top = Math.floor(scrolled / row / step) * step
  return { first: Math.max(0, top - step), last: top + Math.ceil(height / row / step) * step + spare }
}
