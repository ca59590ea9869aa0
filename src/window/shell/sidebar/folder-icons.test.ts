import { expect, test } from 'vitest'
import type { TextStorage } from '#core/platform/index.ts'
import { readFolderIcons, renameFolderIcons, setFolderIcon, writeFolderIcons } from './folder-icons.ts'

function storage(text: string | null): TextStorage {
  return { get: () => text, set: (_key, value) => ((text = value), true) }
}

test.each([
  [null, {}],
  ['{ broken', {}],
  ['["star"]', {}],
  ['{"C:\\\\v\\\\A":"star","/v/B":"unknown","/v/C":7,"/v/D":"book"}', { 'C:/v/A': 'star', '/v/D': 'book' }],
])('stored icons %s are read as %j', (text, expected) => {
  expect(Object.fromEntries(readFolderIcons(storage(text)))).toEqual(expected)
})

test('icons go along with their folder, and the ordinary one is not stored', () => {
  const icons = new Map([
    ['/v/A', 'star'],
    ['/v/A/x', 'book'],
    ['/v/AB', 'code'],
  ])
  const renamed = renameFolderIcons(icons, '/v/A', '/v/B')
  expect([...renamed]).toEqual([
    ['/v/B', 'star'],
    ['/v/B/x', 'book'],
    ['/v/AB', 'code'],
  ])
  expect(renameFolderIcons(icons, '/v/C', '/v/D')).toBe(icons)
  const kept = storage(null)
  writeFolderIcons(kept, setFolderIcon(setFolderIcon(renamed, '/v/B', 'folder'), '/v/AB', 'home'))
  expect(kept.get('')).toBe('{"/v/B/x":"book","/v/AB":"home"}')
})
