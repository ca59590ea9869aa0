import { expect, test } from 'vitest'
import { findNotePaths, listNotePaths } from './find-note-paths.ts'

test('notes are offered by their path in the vault, fifty at most', () => {
  const notes = ['/v/b.md', '/v/B.md', '/v/LOUD.MD', '/v/plan.excalidraw', '/vault/a.md'].map((path) => ({ path }))
  expect(listNotePaths(notes, '/v')).toEqual(['/vault/a.md', 'B.md', 'b.md'])
  const many = Array.from({ length: 200 }, (_, number) => `Notes/${number}.md`)
  expect([findNotePaths(many, '').length, findNotePaths(many, 'notes/19')]).toEqual([
    50,
    many.filter((path) => path.startsWith('Notes/19')),
  ])
})
