import { expect, test, vi } from 'vitest'
import { treeLines } from '../note-files/file-index.ts'
import { noteRecords } from '../note-files/note-records.ts'
import { createAppStore } from './app-store.ts'
import { createVaultTree } from './vault-tree.ts'

test('the tree follows the notes, and stands still while one is written', () => {
  const store = createAppStore()
  const state = store.getState
  const tree = createVaultTree(store)
  const drawn = () => treeLines(tree.getState().index!, new Set(['/v/f', '/v/g'])).map(({ file }) => file.path)
  state().setVaultPath('/v')
  const folder = { ...noteRecords.fromPath('/v/f'), isDirectory: true }
  state().setNotes([folder, ...['/v/b.md', '/v/f/x.md', '/v/a.md'].map((path) => noteRecords.fromPath(path))])
  expect(drawn()).toEqual(['/v/f', '/v/f/x.md', '/v/a.md', '/v/b.md'])
  const { version } = tree.getState()
  state().updateNoteContent('/v/a.md', 'words')
  expect(tree.getState().version).toBe(version)
  state().renameOpenNotes([{ from: '/v/f', to: '/v/g' }])
  state().addNote(noteRecords.fromPath('/v/c.md'))
  expect(drawn()).toEqual(['/v/g', '/v/g/x.md', '/v/a.md', '/v/b.md', '/v/c.md'])
  state().setVaultPath('/w')
  expect(tree.getState().index!.root).toBe('/w')
})

test('a large vault is read in turns, and what changes meanwhile is not lost', async () => {
  const store = createAppStore()
  const tree = createVaultTree(store)
  store.getState().setVaultPath('/v')
  const notes = Array.from({ length: 9000 }, (_, at) => noteRecords.fromPath(`/v/${at}.md`))
  store.getState().setNotes(notes)
  store.getState().addNote(noteRecords.fromPath('/v/new.md'))
  store.getState().renameOpenNotes([{ from: '/v/8999.md', to: '/v/last.md' }])
  expect(tree.getState().index!.fileCount).toBe(0)
  await vi.waitFor(() => expect(tree.getState().index!.fileCount).toBe(9001))
  const found = ['/v/new.md', '/v/last.md', '/v/8999.md'].map((path) => tree.getState().index!.find(path)?.path)
  expect(found).toEqual(['/v/new.md', '/v/last.md', undefined])
})
