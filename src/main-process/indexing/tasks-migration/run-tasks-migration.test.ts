import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { parseTasksOfNote } from '#shared/markdown/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { runTasksV2Migration } from './run-tasks-migration.ts'
import { ensureTasksFrontMatter } from './tasks-front-matter.ts'

let vault: string
beforeEach(() => void (vault = tempFolder()))

/** The rows as an index has them for a note. */
function rowsOf(name: string): ActionItem[] {
  const path = join(vault, name)
  return parseTasksOfNote(readFileSync(path, 'utf8'), path, { folders: [], templates: '', globalFilter: '' }).map(
    (task) =>
      ({
        note_path: path,
        line_number: task.lineNumber,
        text: task.text,
        status: task.status === 'todo' ? 'open' : task.status,
        checked: Number(task.checked),
        priority: task.priority,
        due_date: task.dueDate,
        tags: JSON.stringify(task.tags),
        created_at: '2024-04-20T08:00:00.000Z',
        completed_at: task.checked ? '2024-05-01 10:00:00' : null,
      }) as ActionItem,
  )
}

function migrate(rows: ActionItem[], dailyNotes: string | null = null) {
  const preferences = new Map<string, unknown>()
  const run = () =>
    runTasksV2Migration({
      vaultPath: vault,
      getOpenActionItems: () => rows,
      getCompletedActionItems: () => [],
      getPreference: (key) => preferences.get(key),
      setPreference: (key, value) => void preferences.set(key, value),
      getDailyNotesFolder: () => dailyNotes,
      log: () => {},
    })
  return { run, preferences }
}

test('each task gets an id and loses nothing', async () => {
  const cases = [
    ['- [x] Ship it', '- [x] Ship it @task:ID created:2024-04-20 completed:2024-05-01'],
    ['- [x] Shipped ✅ 2024-05-01'],
    ['- [ ] Pay rent ⏫ 📅 2024-05-01'],
    ['  - [/] Plan #work/project #café', '  - [/] Plan @task:ID created:2024-04-20 #work/project #café'],
    [
      '- [ ] Call !high due:2024-05-01T09:30 ^block-1',
      '- [ ] Call @task:ID !high due:2024-05-01T09:30 created:2024-04-20 ^block-1',
    ],
    ['- [ ] Ask the p1 team due:2024-05-01', '- [ ] Ask the p1 team @task:ID due:2024-05-01 created:2024-04-20'],
    ['- [ ] Windows line !low\r', '- [ ] Windows line @task:ID !low created:2024-04-20\r'],
    [
      '- [ ] Ask #123 of [[Plan #Head]], [the #1 shop](a b) and `x  #y due:2024-05-01` !high #Shop',
      '- [ ] Ask #123 of [[Plan #Head]], [the #1 shop](a b) and `x  #y due:2024-05-01` @task:ID !high created:2024-04-20 #shop',
    ],
    ['- [ ] just a #list'],
    ['- [-] dropped'],
    ['- [ ] Known @task:abcd1234 !high'],
  ]
  const path = join(vault, 'a.md')
  writeFileSync(path, cases.map(([line]) => line).join('\n'))
  const { run } = migrate(rowsOf('a.md'))
  const result = await run()

  const after = readFileSync(path, 'utf8').replace(/@task:(?!abcd1234)\w{8}/g, '@task:ID')
  expect(after.split('\n')).toEqual(cases.map(([line, migrated]) => migrated ?? line))
  expect(result).toMatchObject({ skipped: false, filesTouched: 1, tasksMigrated: 6, plainSkipped: 1 })
  const backup = readFileSync(result.backupPath!, 'utf8').trim().split('\n')
  expect(backup).toHaveLength(6)
  expect(backup[1]).toBe(JSON.stringify({ path, lineNumber: 4, originalLine: cases[3]![0] }))
  expect(await run()).toMatchObject({ skipped: true, reason: 'already-done' })
})

test('lines that moved and files in another encoding stay as they are', async () => {
  writeFileSync(join(vault, 'moved.md'), '- [ ] one !high')
  writeFileSync(join(vault, 'latin.md'), '- [ ] caf\xe9 !high', 'latin1')
  const rows = [...rowsOf('moved.md'), ...rowsOf('latin.md')]
  writeFileSync(join(vault, 'moved.md'), '- [ ] new line\n- [ ] one !high')
  expect(await migrate(rows).run()).toMatchObject({ filesTouched: 0, tasksMigrated: 0 })
  expect(readFileSync(join(vault, 'latin.md'), 'latin1')).toBe('- [ ] caf\xe9 !high')
})

test('daily notes are marked', async () => {
  mkdirSync(join(vault, 'Daily'))
  writeFileSync(join(vault, 'Daily/2024-05-01.md'), 'text')
  writeFileSync(join(vault, 'Daily/list.txt'), 'text')
  symlinkSync('list.txt', join(vault, 'Daily/link.md'))
  expect(await migrate([], 'Daily').run()).toMatchObject({ filesTouched: 1 })
  expect(readFileSync(join(vault, 'Daily/2024-05-01.md'), 'utf8')).toBe('---\ntasks: auto\n---\n\ntext')
  expect(readFileSync(join(vault, 'Daily/list.txt'), 'utf8')).toBe('text')
  expect(readdirSync(join(vault, '.yorv'))).toHaveLength(1)

  for (const [text, marked] of [
    ['---\ntitle: a\n---\ntext', '---\ntitle: a\ntasks: auto\n---\ntext'],
    ['---\nrow: a --- b\n---\n---\n', '---\nrow: a --- b\ntasks: auto\n---\n---\n'],
    ['---\r\ntitle: a\r\n---\r\ntext', '---\r\ntitle: a\r\ntasks: auto\r\n---\r\ntext'],
    ['---\ntasks: off\n---\n', '---\ntasks: off\n---\n'],
    ['---\nno end', '---\ntasks: auto\n---\n\n---\nno end'],
  ]) {
    expect(ensureTasksFrontMatter(text!)).toBe(marked)
  }
})
