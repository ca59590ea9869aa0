import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '../index.ts'

let database: IndexDatabase
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  database = openIndexDatabase(':memory:')
})
afterEach(() => {
  database.getDb().close()
  vi.restoreAllMocks()
})

const addNote = (path: string, modified = 1, tags: string[] = []) => {
  database.upsertNote({ path, title: path, created: 1, modified })
  database.updateTagsForNote(path, tags)
}
const names = () => database.getDb().prepare('SELECT name FROM tags ORDER BY name').pluck().all()

test('tags have one name in lower case and count only notes that exist', () => {
  addNote('a', 1, ['Work', 'work', 'Émile'])
  addNote('b', 1, ['work'])
  database.updateTagsForNote('gone', ['work', 'orphan'])
  expect(database.getAllTags()).toEqual([
    { name: 'work', color: '#9CA3AF', count: 2 },
    { name: 'émile', color: '#9CA3AF', count: 1 },
  ])
  expect([database.getNotesWithTag('WORK'), database.getNotesWithTag('ÉMILE')]).toEqual([['a', 'b'], ['a']])

  database.updateTagsForNote('gone', [])
  expect(names()).toEqual(['orphan', 'work', 'émile'])
  database.removeTagsForNote('a')
  expect(names()).toEqual(['work'])
})

test('a decision on a suggested tag stands against later suggestions', () => {
  addNote('a')
  const suggest = (confidence: number) =>
    database.upsertAutoTags(
      'a',
      ['Plan', 'trip', 'food'].map((tag) => ({ tag, source: 'words', confidence })),
    )
  suggest(0.5)
  database.rejectAutoTag('a', 'trip')
  database.promoteAutoTagToUserTag('a', 'Plan')
  suggest(0.9)
  const kept = database.getAutoTagsForNote('a').map(({ tag, confidence, confirmed }) => [tag, confidence, confirmed])
  expect(kept).toEqual([
    ['food', 0.9, null],
    ['Plan', 0.5, 1],
  ])
  expect([database.getRejectedAutoTags('a'), database.getTagsForNote('a')]).toEqual([['trip'], ['plan']])
  expect(database.getNotesWithAutoTag('PLAN')).toEqual(['a'])
  expect(database.getNotesWithAutoTag('trip')).toEqual([])

  // Typed as far as "foo", the word was suggested as well.
  for (const tag of ['foo', 'food']) database.replaceAutoTags('a', [{ tag, source: 'words', confidence: 0.9 }])
  expect(database.getAutoTagsForNote('a').map(({ tag }) => tag)).toEqual(['food', 'Plan'])
  expect(database.getRejectedAutoTags('a')).toEqual(['trip'])

  database.promoteAutoTagToUserTag('a', 'food')
  database.updateTagsForNote('a', ['plan'])
  expect(database.getNotesWithAutoTag('food')).toEqual([])
})

test('trends: tags of late, and tags that came back', () => {
  addNote('old 1', 10, ['garden', 'once'])
  addNote('old 2', 10, ['garden'])
  addNote('new', 100, ['garden', 'fresh'])
  addNote('newer', 100, ['fresh'])
  for (const path of ['old 1', 'old 2', 'new']) database.upsertAutoTag(path, 'seeds', 'words', 1)
  database.upsertAutoTag('new', 'fresh', 'words', 1)
  expect(database.getTagsSince(50)).toEqual([
    { tag: 'fresh', count: 2 },
    { tag: 'garden', count: 1 },
    { tag: 'seeds', count: 1 },
  ])
  expect(database.getResurfacingTags(50, 50)).toEqual([
    { tag: 'garden', pastCount: 2, recentCount: 1 },
    { tag: 'seeds', pastCount: 2, recentCount: 1 },
  ])
})
