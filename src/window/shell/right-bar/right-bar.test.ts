import { expect, test } from 'vitest'
import { findMeetingNow } from './meeting-now.ts'
import { formatSavedAgo } from './saved-ago.ts'

test('the meeting to join is the first with a link that has begun and not ended', () => {
  const event = (title: string, startAt: string, endAt: string, conferenceUrl: string) => ({
    title,
    startAt,
    endAt,
    conferenceUrl,
  })
  const events = [
    event('no link', '2024-05-15T09:00Z', '2024-05-15T11:00Z', ' '),
    event('over', '2024-05-15T09:00Z', '2024-05-15T10:00Z', 'meet.example/1'),
    event('now', '2024-05-15T10:00Z', '2024-05-15T11:00Z', 'meet.example/2'),
    event('also now', '2024-05-15T10:00Z', '2024-05-15T11:00Z', 'meet.example/3'),
  ]
  expect(findMeetingNow(events, Date.parse('2024-05-15T10:00Z'))?.title).toBe('now')
})

test.each([
  [0.4, 'just now'],
  [59.4, '59m ago'],
  [59.6, '1h ago'],
  [23.4 * 60, '23h ago'],
  [23.6 * 60, '2024-05-14'],
])('saved %d minutes ago', (minutes, text) => {
  const now = +new Date(2024, 4, 15, 12)
  expect(formatSavedAgo(new Date(now - minutes * 60_000), now)).toBe(text)
})
