import { expect, test } from 'vitest'
import { displayName, sanitizeNoteTitle } from './note-titles.ts'

test('titles become file names and back', () => {
  expect(['a/b:c.md', '   ', '.md', `${'x'.repeat(99)} y`].map(sanitizeNoteTitle)).toEqual(['a-b-c', 'Untitled', 'Untitled', 'x'.repeat(99)])
  expect(['/v/Board.Excalidraw.MD', 'Plan.md.yorv-lock', 'data.json'].map(displayName)).toEqual(['Board', 'Plan', 'data.json'])
})
