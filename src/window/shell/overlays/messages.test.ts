import { afterEach, expect, test, vi } from 'vitest'
import {
  compareDottedVersions,
  createAnnouncementFeed,
  filterAnnouncements,
  parseDismissed,
} from './announcements/announcements.ts'
import { createFeedbackService, submitFeedback } from './feedback/submit-feedback.ts'
import { createIndexingProgress, type IndexingProgress } from './indexing-progress.ts'

afterEach(() => void vi.useRealTimers())

test('an announcement is for its versions, its time and whoever has not dismissed it', () => {
  const announcement = (id: string, more: object = {}) => ({ id, title: id, body: '', ...more })
  const all = [
    announcement('plain'),
    announcement('exact', { minVersion: '4.6.2', maxVersion: '4.6.2' }),
    announcement('later', { minVersion: '4.10' }),
    announcement('earlier', { maxVersion: '4.6' }),
    announcement('over', { expiresAt: '2020-01-01' }),
    announcement('seen'),
  ]
  expect(filterAnnouncements(all, ['seen'], '4.6.2-beta').map(({ id }) => id)).toEqual(['plain', 'exact'])
  expect([compareDottedVersions('4.6', '4.6.0'), compareDottedVersions('4.x', '4.0.1')]).toEqual([0, -1])
})

test('a feed that fails leaves what was known, and a broken list of ids is an empty one', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const known = [{ id: 'a', title: 'A', body: '' }]
  const answers = [Response.json({ announcements: known }), new Response('', { status: 500 }), new Response('no JSON')]
  const feed = createAnnouncementFeed('feed', async () => answers.shift() ?? Promise.reject(new Error('offline')))
  for (let round = 0; round < 4; round++) expect(await feed(true)).toEqual(known)
  expect([parseDismissed('["a"]'), parseDismissed('{'), parseDismissed('{}')]).toEqual([['a'], [], []])
  expect(warn).toHaveBeenCalledTimes(5)
  warn.mockRestore()
})

test('damaged announcements are left out, and the others are shown', async () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const good = [{ id: 'a', title: 'A', body: 'a', cta: { label: 'More', url: 'https://a.org' }, image: null }]
  const damage = [{ id: 1 }, { title: {} }, { body: 5 }, { cta: { label: {} } }, { maxVersion: 5 }]
  const announcements = [null, 'text', {}, ...damage.map((change) => ({ ...good[0], ...change })), ...good]
  expect(await createAnnouncementFeed('feed', async () => Response.json({ announcements }))()).toEqual(good)
})

test.each([
  [200, { success: true }],
  [429, { success: false, error: 'Too many submissions. Please try again later.' }],
  [500, { success: false, error: 'Server error (500)' }],
  [null, { success: false, error: 'Could not reach feedback server. Check your connection.' }],
])('feedback answered with %s', async (status, expected) => {
  const events: unknown[] = []
  const post = async () => (status ? new Response('', { status }) : Promise.reject(new Error('offline')))
  const service = createFeedbackService({
    submit: (rating, message) => submitFeedback(rating, message, post, 'feedback'),
    track: (name, properties) => events.push([name, properties]) > 0,
  })
  expect(await service.submit(3, ' ')).toEqual(expected)
  expect(events).toEqual(expected.success ? [['feedback_submitted', { rating: 3, has_message: false }]] : [])
})

test('the progress counts from the longest queue, and says so when all is quiet', () => {
  vi.useFakeTimers()
  const shown: IndexingProgress[] = []
  const indexing = createIndexingProgress((progress) => shown.push(progress))
  for (const length of [0, 100, 60, 0, 0]) indexing.report(length)
  vi.advanceTimersByTime(2000)
  indexing.report(5)
  indexing.report(0)
  vi.advanceTimersByTime(5500)
  expect(shown).toEqual([
    { state: 'indexing', done: 0, peak: 100 },
    { state: 'indexing', done: 40, peak: 100 },
    { state: 'indexing', done: 100, peak: 100 },
    { state: 'indexing', done: 95, peak: 100 },
    { state: 'indexing', done: 100, peak: 100 },
    { state: 'done' },
    { state: 'hidden' },
  ])
})
