import { expect, test } from 'vitest'
import { isInsideProtectedFolder, sanitizeNoteTitle, stripKnownNoteSuffix } from './note-paths.ts'

test('titles become file names that every disk takes', () => {
  const titles = ['a/b:c.md', '   ', '.md', '???', `${'x'.repeat(99)} y`, `${'x'.repeat(99)}😀`, '漢'.repeat(100)]
  const names = titles.map(sanitizeNoteTitle)
  expect(names).toEqual(['a-b-c', 'Untitled', 'Untitled', '---', 'x'.repeat(99), 'x'.repeat(99), '漢'.repeat(73)])
  expect(['Board.Excalidraw.MD', 'Plan.md.yorv-lock', 'data.json'].map(stripKnownNoteSuffix)).toEqual([
    'Board',
    'Plan',
    'data.json',
  ])
})

test('a title keeps only those marks of direction without which it would look different', () => {
  const titles = [
    '\u2068Report (1)\u2069',
    '\u200f \u200e',
    '\u202bשלום\u202c\u200f',
    'C++\u200f היא',
    'می\u200cخواهم',
    '👩\u200d💻\u200e',
  ]
  const names = titles.map(sanitizeNoteTitle)
  expect(names).toEqual(['Report (1)', 'Untitled', 'שלום', 'C++\u200f היא', 'می\u200cخواهم', '👩\u200d💻'])
})

test('a folder is protected by a manifest of its own or above it, never by one above the vault', async () => {
  const asked: string[] = []
  const fs = {
    exists: async (path: string) => (
      asked.push(path),
      path === '/v/Secret/folder.yorv-keys' || path === '/folder.yorv-keys'
    ),
  }
  const inside = (folder: string) => isInsideProtectedFolder(fs, '/v', folder)
  expect([await inside('/v/Secret/a/b'), await inside('/v/Secrets'), await inside('/v')]).toEqual([true, false, false])
  asked.length = 0
  expect([await inside('/vault/Secret'), asked]).toEqual([false, []])
})
