import { expect, test } from 'vitest'
import type { NoteRecord } from '#core/note-files/index.ts'
import { randomCoverGradient, resolveDashboardCover } from './cover/cover-gradients.ts'
import { greetingForHour } from './root/greeting.ts'
import { findRecentNotes } from './widgets/recent-notes.ts'
import { taskProgressOf } from '#core/lib/index.ts'

test('the greeting follows the hours', () => {
  const hours = [0, 4, 5, 11, 12, 17, 18, 23]
  expect(hours.map((hour) => greetingForHour(hour).slice(5))).toEqual([
    'evening',
    'evening',
    'morning',
    'morning',
    'afternoon',
    'afternoon',
    'evening',
    'evening',
  ])
})

test('the newest notes are found among files of all kinds', async () => {
  const note = (path: string, time: number, isDirectory = false) =>
    ({ path, modified: new Date(time), isDirectory }) as NoteRecord
  const old = Array.from({ length: 5000 }, (_, at) => note(`/v/${at}.md`, at))
  const notes = [
    note('/v/Mind.brain', 9000),
    ...old,
    note('/v/photo.png', 9900),
    note('/v/.yorv/x.md', 9900),
    note('/v/Folder', 9900, true),
    note('/v/Plan.MD', 9500),
    // A wrong clock wrote it.
    note('/v/Of 2099.md', Date.UTC(2099, 1)),
  ]
  expect((await findRecentNotes(notes, 3)).map(({ path }) => path)).toEqual([
    '/v/Plan.MD',
    '/v/Mind.brain',
    '/v/4999.md',
  ])
})

test.each([
  ['- [x] a\n  - [X] b\n- [ ] c\n* [ ] d\n- [/] e\n- [-] f', { checked: 2, total: 4 }],
  ['- [/] a\n- [x] b', { checked: 1, total: 2 }],
  ['No tasks', null],
])('the tasks of %j are counted', (text, expected) => expect(taskProgressOf(text)).toEqual(expected))

test('a cover is an image, a gradient, or the first gradient for an unknown name', () => {
  const covers = ['', 'ocean', 'sepia', 'custom:.yorv/covers/a.png'].map(resolveDashboardCover)
  expect(covers.map((cover) => cover?.id)).toEqual([undefined, 'ocean', 'ember', 'custom'])
  const drawn = new Set(Array.from({ length: 300 }, () => randomCoverGradient('ocean').id))
  expect([drawn.size, drawn.has('ocean')]).toEqual([7, false])
})
