import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { parseNoteTaskLines } from '#shared/markdown'
import { dateFromToday } from '#shared/paths/index.ts'
import { openIndexDatabase, type Connection } from '../index.ts'
import { createActionItemsRepository, type ActionItemsRepository } from './action-items.ts'

let connection: Connection
let tasks: ActionItemsRepository
beforeEach(() => {
  connection = openIndexDatabase(':memory:').getDb()
  tasks = createActionItemsRepository(connection, { isTaskExcludedPath: (path) => path.startsWith('/v/Templates/') })
})
afterEach(() => {
  connection.close()
  vi.restoreAllMocks()
})

const addNote = (path: string, bucket = 'idle') =>
  connection.prepare('INSERT OR IGNORE INTO notes (path, title, bucket) VALUES (?, ?, ?)').run(path, path, bucket)

function index(text: string, path = '/v/a.md', time?: number) {
  addNote(path)
  return tasks.ingestTaskLinesForNote(path, parseNoteTaskLines(text), time)
}

const ids = (path = '/v/a.md') => tasks.getActionItemsForNote(path).map((row) => [row.line_number, row.id])

test('a task keeps its row while its line moves or is reworded', () => {
  const [bob, dora, anotherBob] = index('- [ ] Call Bob\n- [ ] Ask Dora\n- [ ] Call Bob').insertedIds
  const moved = index('# Plan\n- [ ] Call Bob\n- [ ] Ask Dora\n- [ ] Call Bob')
  expect(ids()).toEqual([
    [2, bob],
    [3, dora],
    [4, anotherBob],
  ])
  expect(moved).toEqual({ insertedIds: [], updatedIds: [bob, dora, anotherBob], removedIds: [], orphanedIds: [] })

  const before = tasks.getActionItemById(dora!)
  index('# Plan\n- [ ] Call Bob\n- [ ] Ask Dora about lunch\n- [ ] Call Bob')
  const after = tasks.getActionItemById(dora!)
  expect(after?.clean_text).toBe('Ask Dora about lunch')
  expect(after?.content_hash).not.toBe(before?.content_hash)

  const gone = index('- [ ] Ask Dora about lunch')
  expect(gone).toEqual({
    insertedIds: [],
    updatedIds: [dora],
    removedIds: [bob, anotherBob],
    orphanedIds: [bob, anotherBob],
  })
  expect(index('- [ ] Ask Dora about lunch').updatedIds).toEqual([])
})

test('a task with an id of its own keeps its row wherever it goes', () => {
  const [id] = index('- [ ] Old text @task:Ab3dE9xZ').insertedIds
  index('- [ ] Another\n\n- [ ] New text @task:Ab3dE9xZ')
  expect(tasks.getActionItemById(id!)).toMatchObject({ line_number: 3, clean_text: 'New text' })
})

test('times follow the line', () => {
  const time = Date.UTC(2024, 0, 2)
  const [id] = index('- [ ] Pay', '/v/a.md', time).insertedIds
  const row = () => tasks.getActionItemById(id!)!
  expect(row().created_at).toBe('2024-01-02T00:00:00.000Z')
  index('- [x] Pay')
  expect([row().status, row().checked, row().completed_at !== null]).toEqual(['done', 1, true])
  index('- [/] Pay')
  expect([row().status, row().completed_at, row().started_at !== null]).toEqual(['in_progress', null, true])
})

test('excluded folders lose their tasks, boards keep theirs', () => {
  index('- [ ] a\n- [ ] b', '/v/Templates/t.md')
  index('- [ ] c')
  connection.exec(`INSERT INTO action_items (id, note_path, content_hash, text, created_at, updated_at, source_type)
    VALUES ('card', '/v/Templates/t.md', '', 'card', '', '', 'board')`)
  expect(tasks.purgeTasksForExcludedFolders()).toEqual({ purgedNotePaths: ['/v/Templates/t.md'], orphanedCount: 2 })
  expect([ids('/v/Templates/t.md'), tasks.getActionItemsCount()]).toEqual([[[null, 'card']], 2])
})

test('a note the index does not know fails and leaves nothing behind', () => {
  expect(() => tasks.ingestTaskLinesForNote('/v/x.md', parseNoteTaskLines('- [ ] a'))).toThrow('FOREIGN KEY')
  expect(tasks.getActionItemsCount()).toBe(0)
})

test('the dashboard puts what presses first', () => {
  addNote('/v/active.md', 'active')
  index(Array.from({ length: 6 }, (_, count) => `- [ ] plain ${count}`).join('\n'), '/v/active.md')
  index(
    [
      '- [ ] low ⏬',
      '- [/] started',
      '- [ ] high ⏫',
      `- [ ] today 📅 ${dateFromToday(0)}`,
      '- [ ] urgent 🔺',
      `- [ ] late 📅 ${dateFromToday(-1)}`,
      `- [x] done 📅 ${dateFromToday(-1)}`,
    ].join('\n'),
  )
  const dashboard = tasks.getDashboardActionItems()
  const names = (rows: { clean_text: string | null }[]) => rows.map((row) => row.clean_text)
  expect(names(dashboard.needsAttention)).toEqual(['late', 'urgent', 'today', 'high'])
  expect(names(dashboard.inProgress)).toEqual(['started'])
  expect(dashboard.open).toHaveLength(5)
  expect(dashboard.counts).toEqual({ needsAttention: 4, inProgress: 1, open: 6, total: 11 })
  expect(names(tasks.getOverdueTasks())).toEqual(['late', 'today'])
  expect(names(tasks.getOpenActionItems(2))).toEqual(['urgent', 'high'])
  expect(tasks.getActionItemsSummary()).toEqual({ total: 13, open: 12, done: 1, overdue: 1, stale: 0 })
})

test('single rows are changed', () => {
  const [id] = index('- [ ] a').insertedIds
  const row = () => tasks.getActionItemById(id!)!
  tasks.updateActionItemMeta(id!, { text: 'New #home', due_date: null, status: 'done' })
  expect(row()).toMatchObject({ text: 'New #home', clean_text: 'New', status: 'done', priority: null })
  tasks.updateActionItemChecked(id!, false)
  expect(row()).toMatchObject({ status: 'open', checked: 0 })

  const stored = row()
  tasks.upsertActionItem({ ...stored, text: 'Synced', created_at: 'later', completed_at: null })
  expect(row()).toMatchObject({ text: 'Synced', created_at: stored.created_at, completed_at: stored.completed_at })
  tasks.updateActionItemChecked(id!, true)
  expect([tasks.archiveAllActionItems(), tasks.getArchivedActionItems().length]).toEqual([1, 1])
  expect([tasks.deleteActionItem(id!), tasks.deleteActionItem(id!)]).toEqual([true, false])
})

test('a task carried over is marked in its note while its line still holds it', async () => {
  const folder = tempFolder()
  try {
    const path = join(folder, 'a.md')
    const text = '- [ ] Pay 📅 2024-05-01\r\n- [x] Call\r\n'
    writeFileSync(path, text)
    const [pay, call] = index(text, path).insertedIds
    expect(await tasks.migrateTask(pay!, folder)).toEqual({
      success: true,
      taskText: 'Pay 📅 2024-05-01',
      status: 'open',
    })
    expect(readFileSync(path, 'utf8')).toBe('- [>] Pay 📅 2024-05-01\r\n- [x] Call\r\n')

    const edited = '- [ ] First\n- [ ] Another\n'
    writeFileSync(path, edited)
    expect((await tasks.migrateTask(call!, folder)).success).toBe(true)
    expect(readFileSync(path, 'utf8')).toBe(edited)
    expect(tasks.getActionItemById(call!)).toMatchObject({ status: 'migrated', checked: 1 })

    vi.spyOn(console, 'warn').mockReturnValue()
    vi.spyOn(console, 'error').mockReturnValue()
    const latin = Buffer.from('- [ ] caf\xe9', 'latin1')
    writeFileSync(path, latin)
    expect([
      await tasks.updateTaskInMarkdown(path, 1, 'done'),
      await tasks.updateTaskInMarkdown(path, 9, 'done'),
      await tasks.updateTaskInMarkdown(join(folder, 'none.md'), 1, 'done'),
    ]).toEqual([false, false, false])
    expect(readFileSync(path)).toEqual(latin)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
