import { afterEach, expect, test, vi } from 'vitest'
import type { Page } from '../channels/index.ts'
import { pageSaving } from '../shell/save-pages.ts'
import type { Program } from './program.ts'
import { saveTexts } from './quit-steps.ts'

afterEach(() => void vi.useRealTimers())

test.each([
  ['the program ends although a small window hangs', [], true],
  ['a page that has said what it saves is waited for without an end', ['the note "Plan"'], 'waiting'],
])('%s', async (_name, changes, expected) => {
  vi.useFakeTimers()
  const page = {
    onGone: () => () => {},
    tellBridge: (_event: string, { id }: { id: number }) => changes.length && pageSaving(page, id, changes),
  } as unknown as Page
  const program = {
    context: { pages: { all: () => [page] }, getVaultPath: () => null },
    shell: { windows: { getMainWindow: () => ({ evaluate: async () => 0 }) } },
  } as unknown as Program
  let answer: boolean | 'waiting' = 'waiting'
  const saving = { signal: new AbortController().signal, isForced: () => false, tellSlow: () => {} }
  void saveTexts(program, saving).then((isSaved) => (answer = isSaved))
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(answer).toBe(expected)
})
