import { expect, test, vi } from 'vitest'
import { createNoteIntelligenceController } from './note-intelligence-controller.ts'

const askAll = (notes: ReturnType<typeof createNoteIntelligenceController>, text = 'text') =>
  Promise.all([
    notes.cachedSummary('/v/a.md', text),
    notes.summarize('/v/a.md', text),
    notes.format('/v/a.md', text),
    notes.transformSelection('/v/a.md', text, 'custom', 'shorter'),
    notes.similarNotes('/v/a.md'),
    notes.weeklyDigest(),
    notes.vaultInsight(),
  ])

const neutral = [
  null,
  { summary: '', actionItems: [], keyDates: [], risks: [], error: 'unavailable' },
  { formatted: '', error: 'unavailable' },
  { transformed: '', error: 'unavailable' },
  [],
  null,
  null,
]

test('callers get an answer even when nobody answers', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const withoutBridge = createNoteIntelligenceController()
  expect(await askAll(withoutBridge)).toEqual(neutral)
  withoutBridge.onDigestReady(() => {})()
  expect(warn).not.toHaveBeenCalled()
  const broken = createNoteIntelligenceController({
    adapter: new Proxy({}, { get: () => () => Promise.reject(new Error('gone')) }),
  })
  expect(await askAll(broken)).toEqual(neutral)
  expect(warn).toHaveBeenCalledTimes(neutral.length)
  warn.mockRestore()
})

test('what is empty is not asked', async () => {
  const calls: unknown[][] = []
  const port = new Proxy(
    {},
    {
      get:
        (_port, name) =>
        async (...args: unknown[]) =>
          void calls.push([name, ...args]),
    },
  )
  await askAll(createNoteIntelligenceController({ getAdapter: () => port }), '')
  expect(calls).toEqual([['getSimilarNotes', '/v/a.md', 8], ['generateWeeklyDigest'], ['generateVaultInsight']])
})
