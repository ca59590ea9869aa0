import { expect, test, vi } from 'vitest'
import { extractChecklistItems } from '#core/markdown/checklist-items.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { countWikilinks, scanVaultPreview } from './vault-preview.ts'

const DAY = 86_400_000
const now = Date.parse('2026-05-20T12:00:00Z')
const entry = (name: string, age: number, isDirectory = false): NoteRecord => ({
  path: `/vault/${name}`,
  name,
  content: '',
  created: new Date(now - age - DAY),
  modified: new Date(now - age),
  isDirectory,
})

test('reads the newest notes of a folder, and tells what it holds', async () => {
  const thisWeek = Array.from({ length: 150 }, (_, index) => entry(`${index}.md`, index * 1000))
  const older = [
    entry('edge.md', 7 * DAY + 1),
    entry('month.md', 30 * DAY),
    entry('broken.md', 31 * DAY),
    entry('Old.Markdown', 40 * DAY),
  ]
  const texts: Record<string, string> = {
    '/vault/month.md': '[[A]] [[B|b]] [[]] #Trip',
    '/vault/Old.Markdown': '#trip',
  }
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const read = async (path: string) => {
    if (path === '/vault/broken.md') throw new Error('No access')
    return texts[path] ?? '- [ ] open\n- [/] begun\n- [x] done\n'
  }
  expect(await scanVaultPreview([...thisWeek, entry('Folder', 0, true), ...older], { read, now })).toEqual({
    totalNotes: 154,
    totalFolders: 1,
    wikilinkCount: 2,
    tagCount: 1,
    staleCount: 2,
    activeNotes7d: 150,
    actionItems7d: 200,
    oldestNote: { name: 'Old', created: new Date(now - 41 * DAY) },
    newestNote: { name: '0', modified: new Date(now) },
  })
  expect(warn.mock.calls.map(([text]) => text)).toEqual(['[onboarding] failed to read older file for vault preview'])
  warn.mockRestore()
})

test('an empty folder has neither an oldest nor a newest note', async () => {
  expect(await scanVaultPreview([])).toMatchObject({ totalNotes: 0, oldestNote: null, newestNote: null })
})

test('counts links with and without other words', () => {
  expect(countWikilinks('[[One]] [[Two|2]] [[]] [[open')).toBe(2)
})

test('each task with a text makes an item, outside of code, open ones first', () => {
  const text =
    '- [x] a\n```\n- [ ] example\n```\n* [ ] star\n  1. [ ]  b \n- [ ] \n- [>] c\n+ [/] d\n- [X] e\n- [-] f\n- [1](g)\n> - [ ] h'
  const items = extractChecklistItems(text, '/n.md', 'n')
  expect(items.map(({ text, status, lineNumber }) => [text, status, lineNumber])).toEqual([
    ['star', 'todo', 5],
    ['b', 'todo', 6],
    ['h', 'todo', 13],
    ['d', 'in_progress', 9],
    ['a', 'done', 1],
    ['e', 'done', 10],
    ['c', 'migrated', 8],
  ])
})
