import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FULL_TEXT_PATH_IS, quickenFullTextStatement } from './full-text-rows.ts'
import { getTransactionScope } from './index-scope.ts'
import { openConnection } from './open-connection.ts'
import { within } from './path-ranges.ts'
import { createAttachmentsRepository } from './repositories/attachments.ts'
import { createAudioRecordingsRepository } from './repositories/audio-recordings.ts'
import { createEventLinksRepository } from './repositories/event-links.ts'
import { createKanbanRepository } from './repositories/kanban.ts'
import { createNotesRepository } from './repositories/notes.ts'
import { createTagsRepository } from './repositories/tags.ts'
import type { Connection } from './types.ts'

let connection: Connection
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  connection = openConnection(':memory:')
})
afterEach(() => {
  connection.close()
  vi.restoreAllMocks()
})

function scans(sql: string): string[] {
  const plan = connection.prepare(`EXPLAIN QUERY PLAN ${sql.replace(/\?|@\w+/g, "'x'")}`).all() as { detail: string }[]
  // Full-text tables are always "scanned"; a condition they can use stands after the colon.
  return plan.map(({ detail }) => detail).filter((detail) => /^SCAN (?!.*VIRTUAL TABLE INDEX \d+:.)/.test(detail))
}

test('whatever asks for one note or id finds it by an index', () => {
  const statements: string[] = []
  const recording = {
    prepare(sql: string) {
      statements.push(sql)
      return connection.prepare(sql)
    },
    transaction: connection.transaction.bind(connection),
  } as unknown as Connection
  createNotesRepository(recording)
  createTagsRepository(recording)
  createKanbanRepository(recording)
  createAttachmentsRepository(recording)
  createAudioRecordingsRepository(recording)
  createEventLinksRepository(recording)
  const forOne = statements.filter((sql) => /WHERE (path|note_path|id|event_id|bucket) = /.test(sql))
  expect(forOne.length).toBeGreaterThan(25)
  expect(forOne.filter((sql) => scans(sql).length > 0)).toEqual([])
})

test.each([
  `SELECT * FROM notes WHERE ${within('path')}`,
  `UPDATE action_items SET note_path = 'x' WHERE ${within('note_path')}`,
  `SELECT id FROM notes_fts_content WHERE ${within('c0')}`,
  `DELETE FROM notes_fts WHERE ${FULL_TEXT_PATH_IS}`,
  'SELECT source_path FROM backlinks WHERE LOWER(target_name) = LOWER(?)',
])('%s reads no whole table', (sql) => {
  expect(scans(sql)).toEqual([])
})

test('the plain full-text statements of windows are made quick', async () => {
  const scope = getTransactionScope(connection)
  const insert = 'INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)'
  for (const path of ['/v/a.md', '/v/b.md', '/v/A.md']) await scope.run(insert, [path, 'title', 'text'])
  const select = 'select path, substr(content, 1, 3000) as snippet, ? as rank from notes_fts where path = ? limit 1'
  expect(await scope.query(select, [1, '/v/a.md'])).toEqual([{ path: '/v/a.md', snippet: 'text', rank: 1 }])
  expect((await scope.run('DELETE FROM notes_fts WHERE path = ?', ['/v/a.md'])).changes).toBe(1)
  expect(await scope.query('SELECT path FROM notes_fts')).toEqual([{ path: '/v/b.md' }, { path: '/v/A.md' }])
  expect(scans(quickenFullTextStatement(select))).toEqual([])
})
