import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { SqlRow, SqlValue } from '#shared/channels'
import { todayDateString } from '#shared/paths/index.ts'
import { openIndexDatabase, type IndexDatabase } from '../database/index.ts'
import { type ActionContext, createActionContext } from './action-context.ts'

let root: string
let vault: string
let index: IndexDatabase
let context: ActionContext
let queued: string[]
const today = todayDateString()

beforeEach(() => {
  for (const kind of ['log', 'warn'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  root = tempFolder()
  vault = join(root, 'vault')
  mkdirSync(vault)
  index = openIndexDatabase(join(root, 'yorv.db'))
  queued = []
  context = createActionContext({
    index,
    getVaultPath: () => vault,
    getSetting: (() => undefined) as never,
    query: async (sql, params = []) =>
      index
        .getDb()
        .prepare<SqlValue[], SqlRow>(sql)
        .all(...params),
    indexNoteContent: (path) => void queued.push(path),
    generateWeeklyDigest: () => Promise.reject(new Error('not asked for')),
    sendNotification: async () => {},
    windows: { sendWhenReady() {} },
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  index.getDb().close()
})

test("today's note is made from its template once and known to the index", async () => {
  writeFileSync(join(vault, 'Template.md'), '{{date}} and {{title}}')
  const options = { folder: '/Days/Work', dateFormat: 'YYYY-MM-DD', templateFile: 'Template.md' }
  const path = `${vault}/Days/Work/${today}.md`
  expect(await context.createDailyNote(vault, 0, options)).toEqual({ success: true, path, created: true })
  expect(readFileSync(path, 'utf8')).toBe(`${today} and ${today}`)
  expect([index.getNote(path)?.title, queued]).toEqual([today, [path]])
  writeFileSync(path, 'my words')
  expect(await context.createDailyNote(vault, 0, options)).toEqual({ success: true, path, created: false })
  expect(readFileSync(path, 'utf8')).toBe('my words')
})

test("today's note that a sync program brings meanwhile stays as it is", async () => {
  const template = join(vault, 'Template.md')
  execFileSync('mkfifo', [template])
  const creation = context.createDailyNote(vault, 0, {
    folder: '',
    dateFormat: 'YYYY-MM-DD',
    templateFile: 'Template.md',
  })
  // Opens once the template is read, which is after the look for the note.
  const pipe = await open(template, 'w')
  const path = join(vault, `${today}.md`)
  writeFileSync(path, 'theirs')
  await pipe.close()
  expect([await creation, readFileSync(path, 'utf8')]).toEqual([{ success: true, path, created: false }, 'theirs'])
})

test("today's note is made in the vault for which it was begun, and only that one's index gets it", async () => {
  const [template, path] = [join(vault, 'Template.md'), join(vault, `${today}.md`)]
  execFileSync('mkfifo', [template])
  const options = { folder: '', dateFormat: 'YYYY-MM-DD', templateFile: 'Template.md' }
  const creation = context.createDailyNote(vault, 0, options)
  const pipe = await open(template, 'w')
  vault = join(root, 'other')
  await pipe.close()
  expect(await creation).toEqual({ success: true, path, created: true })
  expect(index.getNote(path)).toBeFalsy()
})

test('no readable note is written into a protected folder, and none outside the vault', async () => {
  mkdirSync(join(vault, 'Secret', 'Days'), { recursive: true })
  writeFileSync(join(vault, 'Secret', 'folder.yorv-keys'), '')
  const create = (folder: string) => context.createDailyNote(vault, 0, { folder, dateFormat: 'YYYY-MM-DD' })
  expect(await create('Secret/Days')).toEqual({ success: false, error: expect.stringContaining('password protected') })
  expect(await create('../elsewhere')).toEqual({ success: false, error: expect.stringContaining('outside the vault') })
})

test('the first 20 notes without suggestions that can be read', async () => {
  for (let count = 10; count < 40; count++) {
    const path = join(vault, `${count}.md`)
    index.upsertNote({ path, title: `${count}`, created: 1, modified: 1 })
    if (count >= 15) writeFileSync(path, 'words')
  }
  index.upsertAutoTag(join(vault, '15.md'), 'tag', 'title', 1)
  const notes = await context.getUntaggedNotes()
  expect(notes.map(({ title }) => Number(title))).toEqual(Array.from({ length: 20 }, (_, at) => at + 16))
  // Notes for which no tag is found don't count towards the limit.
  for (const { path, title, content } of notes) context.runAutoTagging(path, title, content)
  expect((await context.getUntaggedNotes()).map(({ title }) => title)).toEqual(['36', '37', '38', '39'])
})
