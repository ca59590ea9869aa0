import type { Page } from './types.ts'

/** In milliseconds. Shorter work shows no progress. */
const BETWEEN = 200

/** Returns a function that tells the page how many files are done, without a message for each of them. */
export function tellProgress(page: Pick<Page, 'send'>): (done: number, total: number) => void {
  let last = performance.now()
  return (done, total) => {
    if (performance.now() - last < BETWEEN) return
    last = performance.now()
    page.send('file-progress', { done, total })
  }
}
