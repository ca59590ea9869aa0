import { expect, test } from 'vitest'
import type { FileApi } from '#shared/files/index.ts'
import { changeOf, fileCapture, openTestJournal, pageOf, testId } from '#tests/journal-database.ts'
import { RetentionSweeper } from './retention-sweeper.ts'

const DAY = 86_400_000

test('what a note said before it was protected goes with the next passes, not after days', async () => {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  const names = ['open', 'protected', 'dragged', 'deleted', 'needed']
  const intents = names.map((_name, index) => testId(400 + index))
  for (const [index, name] of names.entries()) {
    const item = testId(index + 1)
    const revision = index + 1
    await journal.capture(item, 'file', fileCapture(name))
    await journal.receive(run, index, 100, pageOf([changeOf(revision, item, fileCapture('received'))]))
    handle.prepare("INSERT INTO sf_incoming VALUES (?,?,'put','x','{}')").run(revision, item)
    handle
      .prepare("INSERT INTO sf_apply_intents VALUES (?,?,?,1,0,NULL,NULL,NULL,?,?,'prepared',NULL)")
      .run(intents[index], revision, item, `/Notes/${name}.md`, `/Notes/${name}.md`)
  }
  handle.prepare("UPDATE sf_apply_intents SET state='committed' WHERE id<>?").run(intents.at(-1))

  const recovery = `/vault/.yorv/sync-foundation/${journal.binding.bindingId}/intents`
  const folders: Record<string, string[]> = {
    [recovery]: [...intents],
    '/vault/Notes': ['open.md', 'protected.md.yorv-lock', 'needed.md.yorv-lock'],
    '/vault/Diary': ['dragged.md.yorv-lock', 'deleted.md.yorv-lock'],
  }
  const removed: string[] = []
  const files = {
    exists: async (path: string) =>
      path in folders || folders[path.replace(/\/[^/]+$/, '')]?.includes(path.replace(/.*\//, '')),
    readdir: async (path: string) => folders[path]!.map((name) => ({ name })),
    async removeRecoveryFolder(path: string) {
      removed.push(path)
      return { removed: 1, folderRemoved: true }
    },
  } as unknown as FileApi
  const told: string[] = []
  const notes = { protected: async (from: string, to: string) => void told.push(`${from} -> ${to}`) }
  const sweeper = new RetentionSweeper({ journal, root: '/vault', withFiles: (work) => work(files), notes })
  await sweeper.sweep(run, 1)
  expect(removed.splice(0)).toEqual([`${recovery}/${intents[1]}`])
  folders[recovery]!.splice(1, 1)

  // A note that was deleted keeps its earlier text, though a protected one has the same name.
  sweeper.changed(['/Notes/deleted.md'], testId(4))
  await sweeper.sweep(run, 2)
  sweeper.changed(['/Notes/dragged.md'], testId(3))
  sweeper.created(['/Diary/dragged.md.yorv-lock'])
  await sweeper.sweep(run, 3)
  expect(told).toEqual(['/Notes/dragged.md -> /Diary/dragged.md.yorv-lock'])
  expect(removed).toEqual([`${recovery}/${intents[2]}`])
})

test('folders of what sync has displaced go after a week, however many there are', async () => {
  const { journal, handle } = await openTestJournal()
  const run = await journal.beginRun()
  const count = 150
  const item = testId(1)
  for (let revision = 1; revision <= count; revision++) {
    const version = fileCapture(`${revision}`)
    await journal.receive(run, revision - 1, 100, pageOf([changeOf(revision, item, version, revision - 1)]))
    handle.prepare("INSERT INTO sf_incoming VALUES (?,?,'put','x','{}')").run(revision, item)
    handle
      .prepare("INSERT INTO sf_apply_intents VALUES (?,?,?,1,0,NULL,NULL,NULL,'/a.md','/a.md','prepared',NULL)")
      .run(testId(1000 + revision), revision, item)
    handle.exec("UPDATE sf_apply_intents SET state='committed' WHERE state='prepared'")
  }
  const removed = new Set<string>()
  const files = {
    exists: async () => false,
    async removeRecoveryFolder(path: string) {
      removed.add(path)
      return { removed: 1, folderRemoved: true }
    },
  } as unknown as FileApi
  const notes = { protected: async () => {} }
  const sweeper = new RetentionSweeper({ journal, root: '/vault', withFiles: (work) => work(files), notes })
  await sweeper.sweep(run, DAY)
  expect(removed.size).toBe(0)
  await sweeper.sweep(run, 8 * DAY)
  expect(removed.size).toBe(count)
})
