import { expect, test } from 'vitest'
import { indexVault } from './index-vault.ts'

const file = (path: string, modified: number, isDirectory = false) => ({ path, name: path.slice(3), modified, isDirectory })

test('only notes that are new or changed are indexed again, in requests of a bearable size', async () => {
  const refreshed: number[] = []
  const indexed: string[] = []
  const rows = [
    { path: '/v/same.md', modified: 1, indexed_modified: 1 },
    { path: '/v/changed.md', modified: 1, indexed_modified: 1 },
    { path: '/v/interrupted.md', modified: 1, indexed_modified: null },
  ]
  const many = Array.from({ length: 600 }, (_, number) => file(`/v/${number}.png`, 1))
  const files = [file('/v/same.md', 1), file('/v/changed.md', 2), file('/v/interrupted.md', 1), file('/v/new.md', 1), file('/v/a', 1, true), ...many]
  const ports = {
    db: { query: async <Row>() => rows as Row[] },
    refreshNoteRecords: async (records: { path: string }[]) => void refreshed.push(records.length),
    indexNote: async (path: string) => indexed.push(path),
  }
  expect(await indexVault(ports, files, () => true)).toBe(3)
  expect([refreshed, indexed]).toEqual([[500, 102], ['/v/changed.md', '/v/interrupted.md', '/v/new.md']])
})
