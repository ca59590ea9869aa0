import { expect, test } from 'vitest'
import { badgeGroupOf, badgeText, keysOf, withDismissed } from './voice-badge.ts'

type Status = 'pending' | 'running' | 'failed' | 'complete'

test.each<[Status[], string | null]>([
  [['failed', 'running', 'failed'], 'Transcribing voice note...'],
  [['failed', 'complete', 'failed'], '2 voice transcriptions failed'],
  [['pending', 'failed'], 'Transcription setup needed'],
  [['complete'], null],
])('%j', (statuses, text) => {
  const error = 'Gemini API key is not set'
  const group = badgeGroupOf(new Map(statuses.map((status, id) => [String(id), { status, error, note: null }])))
  expect(group && badgeText(group)).toBe(text)
})

test('a dismissal holds for a recording in its state, and the oldest are forgotten', () => {
  const group = badgeGroupOf(new Map([['a', { status: 'failed', error: null, note: null }]]))!
  const many = withDismissed(new Set(Array.from({ length: 250 }, (_, index) => `failed:${index}`)), keysOf(group))
  expect([many.size, many.has('failed:a'), many.has('failed:50'), many.has('failed:51')]).toEqual([
    200,
    true,
    false,
    true,
  ])
})
