import { expect, test } from 'vitest'
import { taskExclusionOf } from '#shared/markdown/index.ts'
import { createTaskReader, openIndexDatabase } from '../database/index.ts'
import { followTaskSettings } from './follow-task-settings.ts'

test('notes are indexed again when other lines of theirs count as tasks', () => {
  let settings = {}
  const index = openIndexDatabase(':memory:', {
    ...createTaskReader(''),
    loadTaskExclusionSettings: () => taskExclusionOf(settings),
  })
  const db = index.getDb()
  for (const path of ['/v/a.md', '/v/Work/b.md', '/v/Templates/c.md'])
    index.upsertNote({ path, title: path, created: 1, modified: 1 })

  const indexedAgain = (folders: string, filter: string) => {
    db.exec('UPDATE notes SET indexed_modified = 1')
    settings = { 'files.taskExcludedFolders': folders, 'tasks.globalFilter': filter }
    followTaskSettings(index)
    return db.prepare('SELECT path FROM notes WHERE indexed_modified IS NULL ORDER BY path').pluck().all()
  }
  expect(indexedAgain('Templates', '')).toEqual([])
  expect(indexedAgain('Work', '')).toEqual(['/v/Templates/c.md', '/v/Work/b.md'])
  expect(indexedAgain('Work', '#task')).toEqual(['/v/Templates/c.md', '/v/a.md'])
  expect(indexedAgain('Work', '#task')).toEqual([])
  expect(indexedAgain('', '#task')).toEqual(['/v/Work/b.md'])
  db.close()
})
