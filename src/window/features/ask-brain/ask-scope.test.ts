import { expect, test } from 'vitest'
import type { NoteRecord } from '#core/note-files/index.ts'
import { folderDisplayName, parentFolderOf, resolveWikiLinkPaths } from './ask-scope.ts'

test('links lead to each note once, by its name alone', () => {
  const notes = ['/v/A.md', '/v/x/B.md', '/v/c.markdown', '/v/D'].map(
    (path) => ({ path, name: path.split('/').at(-1)!, isDirectory: path === '/v/D' }) as NoteRecord,
  )
  const text = '[[b]] [[y/B.md|bee]] [[C#Part]] [[A]] [[D]] [[#here]] [[none]]'
  expect(resolveWikiLinkPaths(text, notes)).toEqual(['/v/x/B.md', '/v/c.markdown', '/v/A.md'])
})

test('folders by their names in the vault', () => {
  const vault = 'C:\\notes\\Mine'
  const folders = [
    parentFolderOf('C:\\notes\\Mine\\a.md'),
    'C:\\notes\\Mine\\x\\y',
    'C:\\notes\\Mineral',
    parentFolderOf('/a.md'),
  ]
  expect(folders.map((folder) => folderDisplayName(folder, vault))).toEqual(['Mine', 'x/y', 'Mineral', null])
})
