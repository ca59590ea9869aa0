import { expect, onTestFinished, test, vi } from 'vitest'
import type { Page } from '../channels/index.ts'
import { countWrite, pageSaved, saveNoteInPages, savePages } from './save-pages.ts'

/** Answers after a while, the first time much later if it works, or leaves, or does neither. */
function page(then: 'saves' | 'works' | 'fails' | 'leaves' | 'hangs', log: string[] = [], mode = 'main'): Page {
  const made = {
    mode,
    onGone: (gone: () => void) => {
      if (then === 'leaves') setTimeout(gone, 10)
      return () => {}
    },
    tellBridge(_event: string, { id, path = 'all' }: { id: number; path?: string }) {
      if (then === 'leaves' || then === 'hangs') return
      log.push(`${then} ${path}`)
      const wait = then === 'works' && log.length === 1 ? 20_000 : 10
      setTimeout(() => pageSaved(made as unknown as Page, id, then !== 'fails'), wait)
    },
  }
  return made as unknown as Page
}

test('waits for every page, but not for one that hangs', async () => {
  const log: string[] = []
  const all = [page('saves', log), page('leaves', log), page('saves', log)]
  expect(await savePages({ all: () => all }, { longestSilence: 60_000 })).toBe('saved')
  expect(log).toEqual(['saves all', 'saves all'])
  expect(await savePages({ all: () => [page('hangs')] }, { longestSilence: 20 })).toBe('no answer')
  expect(await savePages({ all: () => [page('saves'), page('fails')] }, { longestSilence: 60_000 })).toBe('not saved')
  expect(await savePages({ all: () => [page('hangs'), page('fails')] }, { longestSilence: 100 })).toBe('not saved')
})

test('waits as long as a page goes on changing notes, and then for what was typed meanwhile', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const changing = setInterval(countWrite, 5000)
  const log: string[] = []
  const saving = savePages({ all: () => [page('works', log)] })
  await vi.advanceTimersByTimeAsync(30_000)
  expect([await saving, log]).toEqual(['saved', ['works all', 'works all']])

  const silent = savePages({ all: () => [page('works')] })
  clearInterval(changing)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await silent).toBe('no answer')
})

test('who changes a note waits for the editors, and fails when one cannot save', async () => {
  const log: string[] = []
  const save = (wait: number, ...all: Page[]) => saveNoteInPages({ all: () => all }, '/v/a.md', wait)
  await save(60_000, page('saves', log), page('leaves'), page('hangs', log, 'quick-capture'))
  expect(log).toEqual(['saves /v/a.md'])
  await save(20, page('hangs'))
  await expect(save(60_000, page('saves'), page('fails'))).rejects.toThrow('could not be saved')
})
