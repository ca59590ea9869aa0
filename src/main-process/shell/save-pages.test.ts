import { expect, test } from 'vitest'
import type { Page } from '../channels/index.ts'
import { pageSaved, saveNoteInPages, savePages } from './save-pages.ts'

/** Answers after a while, or leaves, or does neither. */
function page(then: 'saves' | 'fails' | 'leaves' | 'hangs', log: string[] = [], mode = 'main'): Page {
  const made = {
    mode,
    onGone: (gone: () => void) => {
      if (then === 'leaves') setTimeout(gone, 10)
      return () => {}
    },
    tellBridge(_event: string, { id, path = 'all' }: { id: number; path?: string }) {
      if (then === 'leaves' || then === 'hangs') return
      log.push(`${then} ${path}`)
      setTimeout(() => pageSaved(made as unknown as Page, id, then === 'saves'), 10)
    },
  }
  return made as unknown as Page
}

test('waits for every page, but not for one that hangs', async () => {
  const log: string[] = []
  const all = [page('saves', log), page('leaves', log), page('saves', log)]
  expect(await savePages({ all: () => all }, 60_000)).toBe(true)
  expect(log).toEqual(['saves all', 'saves all'])
  expect(await savePages({ all: () => [page('hangs')] }, 20)).toBe(false)
})

test('who changes a note waits for the editors, and fails when one cannot save', async () => {
  const log: string[] = []
  const save = (wait: number, ...all: Page[]) => saveNoteInPages({ all: () => all }, '/v/a.md', wait)
  await save(60_000, page('saves', log), page('leaves'), page('hangs', log, 'quick-capture'))
  expect(log).toEqual(['saves /v/a.md'])
  await save(20, page('hangs'))
  await expect(save(60_000, page('saves'), page('fails'))).rejects.toThrow('could not be saved')
})
