import { expect, test } from 'vitest'
import type { Page } from '../channels/index.ts'
import { pageSaved, savePages } from './save-pages.ts'

/** Answers after a while, or leaves, or does neither. */
function page(then: 'saves' | 'leaves' | 'hangs', log: string[]): Page {
  const made = {
    onGone: (gone: () => void) => {
      if (then === 'leaves') setTimeout(gone, 10)
      return () => {}
    },
    tellBridge: (_event: string, id: number) => {
      if (then === 'saves') setTimeout(() => pageSaved(made as unknown as Page, id, log.push(then) > 0), 10)
    },
  }
  return made as unknown as Page
}

test('waits for every page, but not for one that hangs', async () => {
  const log: string[] = []
  const all = [page('saves', log), page('leaves', log), page('saves', log)]
  await savePages({ all: () => all }, 60_000)
  expect(log).toEqual(['saves', 'saves'])
  await savePages({ all: () => [page('hangs', log)] }, 20)
})
