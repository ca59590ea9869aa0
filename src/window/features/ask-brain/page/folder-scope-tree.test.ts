import { expect, test } from 'vitest'
import { buildFolderScopeTree, type FolderNode } from './folder-scope-tree.ts'

const outline = (nodes: FolderNode[]): string =>
  nodes.map(({ name, children }) => `${name}(${outline(children)})`).join()

test('folders stand in their parents, without hidden ones', () => {
  const folders = ['/v/sea/.old/deep', '/v/sea/north', '/v/.yorv', '/v/sea', '/v/Garden', '/v/sea/.old']
  const notes = folders.map((path) => ({ path, isDirectory: true }))
  notes.push({ path: '/v/sea/Boat.md', isDirectory: false })
  expect(outline(buildFolderScopeTree(notes, '/v'))).toBe('Garden(),sea(north())')
})
