import { expect, test } from 'vitest'
import { noteRecords } from '#core/note-files/index.ts'
import { groupLifecycleNotes } from './group-lifecycle-notes.ts'
import { NOTHING_SELECTED, selectByClick } from './selection.ts'
import { isEmptyText } from './use-content-scan.ts'

const now = new Date(2026, 2, 10, 12)
const note = (name: string, daysAgo = 0) =>
  noteRecords.fromPath(`/vault/${name}`, '', new Date(+now - daysAgo * 86_400_000))
const known = { bookmarks: ['/vault/Plan.md'], empty: new Set(['/vault/Blank.md', '/vault/Memo.m4a']), now }

test.each([
  [
    'inbox',
    [note('Idea.md'), note('Blank.md'), note('Memo.m4a'), note('UNTITLED 3.md')],
    { 'Voice memos': ['Memo.m4a'], Untitled: ['Blank.md', 'UNTITLED 3.md'], Captures: ['Idea.md'] },
  ],
  [
    'active',
    [note('New.md'), note('Two.md', 2), note('Old.md', 40), note('Plan.md', 9)],
    { Pinned: ['Plan.md'], Today: ['New.md'], Yesterday: ['Two.md'], 'This week': ['Old.md'] },
  ],
  [
    'idle',
    [note('March.md', 9), note('February.md', 10), note('January.md', 38)],
    { 'This month': ['March.md'], 'Last month': ['February.md'], '2+ months ago': ['January.md'] },
  ],
] as const)('notes of the bucket "%s" stand in their sections', (bucket, notes, expected) => {
  const sections = groupLifecycleNotes(bucket, notes, known)
  expect(sections.map(({ title, notes: inside }) => [title, inside.map(({ name }) => name)])).toEqual(
    Object.entries(expected),
  )
})

test('clicks select one note, add and remove single ones, and add ranges', () => {
  const visible = ['a', 'b', 'c', 'd']
  const keys = { shiftKey: false, ctrlKey: false, metaKey: false }
  let selection = NOTHING_SELECTED
  const click = (path: string, held: Partial<typeof keys> = {}) => {
    selection = selectByClick(selection, path, { ...keys, ...held }, visible)
    return [...selection.paths].join('')
  }
  expect(click('c', { shiftKey: true })).toBe('c')
  expect(click('a', { shiftKey: true })).toBe('cab')
  expect(click('b', { ctrlKey: true })).toBe('ca')
  expect(click('gone', { shiftKey: true })).toBe('ca')
  expect(click('d')).toBe('d')
})

test.each([
  ['', true],
  ['# Title\n\n', true],
  ['# Title\nWord', false],
  ['Word', false],
  ['#boat ask Ann', false],
  ['###', true],
])('a heading alone is no content: %j', (text, expected) => expect(isEmptyText(text)).toBe(expected))
