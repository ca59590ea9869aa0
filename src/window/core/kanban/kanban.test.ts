import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import { parseKanbanBoard, type KanbanBoardData } from '#shared/notes/index.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { notesController } from '../notes/notes-controller.ts'
import { setRuntimeVaultDir } from '../runtime/vault-dir.ts'
import { tasksStore } from '../tasks/index.ts'
import { createFakeBridge, type FakeBridge } from '../testing/fake-bridge.ts'
import { appStore } from '../workspace/app-store.ts'
import { changeCard, editCard, placeCard } from './board-changes.ts'
import { isKanbanNoteContent } from './board-file.ts'
import { kanbanController as kanban } from './kanban-controller.ts'
import { kanbanRepository } from './kanban-repository.ts'

let index: IndexDatabase
let fake: FakeBridge
let updates: number

function openVault(notes: Record<string, string> = {}) {
  fake = createFakeBridge({ vaultPath: '/v', notes, index })
  const window = Object.assign(new EventTarget(), { appBridge: fake.bridge })
  window.addEventListener('kanban-board-updated', () => updates++)
  vi.stubGlobal('window', window)
  appStore.setState({ ...appStore.getInitialState(), vaultPath: '/v' }, true)
  setRuntimeVaultDir('/v')
}

beforeEach(() => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  index = openIndexDatabase(':memory:')
  updates = 0
})
afterEach(() => {
  index.getDb().close()
  tasksStore.getState().reset()
  setRuntimeVaultDir(null)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const card = (id: string, column = 0, position = 0) => ({
  id,
  text: `Card ${id}`,
  column,
  position,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
})
const noteOf = (board: object, { before = '# Plan\n\n', after = '' } = {}) =>
  `${before}\`\`\`yorv-kanban\n${JSON.stringify(board, null, 2)}\n\`\`\`\n${after}`
const plan = (...tasks: object[]) => ({ version: 1, name: 'Plan', color: 'teal', columns: ['A', 'B', 'C'], tasks })

const boardIn = (path: string) => parseKanbanBoard(fake.files.get(path)!)!
const columnsOf = ({ tasks }: KanbanBoardData) =>
  [0, 1, 2].map((column) =>
    tasks
      .filter((task) => task.column === column)
      .sort((one, other) => one.position - other.position)
      .map(({ text }) => text),
  )

test('changes made at once, here and on the disk, are all kept, and nothing around the board is touched', async () => {
  const around = { before: '---\nid: 007\n---\nMine\n\n# Plan \n\n', after: '\nBelow ```\n# Plan\n' }
  openVault({ '_kanban/Plan.md': noteOf({ ...plan(card('a'), card('b', 0, 1)), extra: [1] }, around) })
  const path = '/v/_kanban/Plan.md'
  const [added] = await Promise.all([
    kanban.addTask(path, ' First\n', 0),
    kanban.saveBoard(path, placeCard('a', 1, 0)),
    kanban.addTask(path, 'Second', 0),
    kanban.deleteTask(path, 'b'),
    kanban.saveBoard(path, changeCard('a', { text: 'Card a, again' })),
    kanban.saveBoard(path, (board) => ({ ...board, name: 'New: plan?' })),
  ])
  expect(columnsOf(boardIn(path))).toEqual([['First', 'Second'], ['Card a, again'], []])
  const text = fake.files.get(path)!
  expect(text.startsWith('---\nid: 007\n---\nMine\n\n# New: plan?\n\n```yorv-kanban\n{')).toBe(true)
  expect(text.endsWith('\n  "extra": [\n    1\n  ]\n}\n```\n\nBelow ```\n# Plan\n')).toBe(true)
  expect(updates).toBe(6)

  const rows = index.getDb().prepare('SELECT text, status, line_number FROM action_items ORDER BY text').raw().all()
  expect(rows).toEqual([
    ['Card a, again', 'in_progress', 0],
    ['First', 'open', 0],
    ['Second', 'open', 1],
  ])
  expect(tasksStore.getState().tasks.get(added.task!.id)?.text).toBe('First')
})

test('a board that is written only after another vault has opened leaves nothing in its index and lists', async () => {
  openVault({ '_kanban/Plan.md': noteOf(plan()) })
  let write = () => {}
  const disk = new Promise<void>((answers) => (write = answers))
  const { writeNoteText } = fake.bridge
  fake.bridge.writeNoteText = (...given) => disk.then(() => writeNoteText(...given))
  const adding = kanban.addTask('/v/_kanban/Plan.md', 'Late', 0)
  appStore.setState({ vaultPath: '/next' })
  write()
  expect(await adding).toMatchObject({ success: true })
  expect(columnsOf(boardIn('/v/_kanban/Plan.md'))[0]).toEqual(['Late'])
  const rows = ['notes', 'kanban_boards', 'action_items'].map((table) =>
    index.getDb().prepare(`SELECT * FROM ${table}`).all(),
  )
  expect([...rows.flat(), ...tasksStore.getState().tasks]).toEqual([])
})

test('a card that is added while its board is on the way to another folder stands in it once', async () => {
  openVault({ '_kanban/Plan.md': noteOf(plan()), 'Box/a.md': '' })
  const { moveFiles, readNoteText } = fake.bridge
  let leave = () => {}
  const isGone = new Promise<void>((resolve) => (leave = resolve))
  fake.bridge.readNoteText = (...given) => isGone.then(() => readNoteText(...given))
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  fake.bridge.moveFiles = async (...given) => {
    const moved = await moveFiles(...given)
    leave()
    await answered
    return moved
  }
  const adding = kanban.addTask('/v/_kanban/Plan.md', 'Oars', 0)
  const moving = notesController.move('/v/_kanban/Plan.md', '/v/Box')
  await isGone
  // Only the end of the move tells where the board is.
  expect(await Promise.race([adding, new Promise((resolve) => setTimeout(resolve, 50, 'waits'))])).toBe('waits')
  answer()
  await moving
  expect(await adding).toMatchObject({ success: true })
  expect(columnsOf(boardIn('/v/Box/Plan.md'))[0]).toEqual(['Oars'])
  expect(index.getDb().prepare('SELECT text, note_path FROM action_items').raw().all()).toEqual([
    ['Oars', '/v/Box/Plan.md'],
  ])
})

test('the cards of a board that was moved out of the folder for boards still follow its file', async () => {
  const path = '/v/Projects/Plan.md'
  openVault({ 'Projects/Plan.md': noteOf(plan(card('a'))), 'Note.md': noteOf(plan(card('b'))) })
  const { runtimeFsScanDir } = fake.bridge
  fake.bridge.runtimeFsScanDir = async (folder) =>
    (await runtimeFsScanDir(folder)).filter((file) => file.path.startsWith(folder))
  const texts = () => index.getDb().prepare('SELECT text FROM action_items').pluck().all()
  const change = (text: string) => fake.files.set(path, fake.files.get(path)!.replace(/Card a\w*/, text))
  await kanban.saveBoard(path, changeCard('a', { column: 1 }))
  change('Card ab')
  await kanban.indexBoards([path, '/v/Note.md'])
  expect(texts()).toEqual(['Card ab'])
  // While the program was closed.
  change('Card ac')
  index.getDb().prepare("UPDATE kanban_boards SET updated_at = '2000-01-01T00:00:00.000Z'").run()
  await kanban.listBoards()
  expect(texts()).toEqual(['Card ac'])
})

test('the typed text of a card stays when others change the card meanwhile, or delete it', async () => {
  openVault({ '_kanban/Plan.md': noteOf(plan({ ...card('a'), text: 'Old card a' }, card('c', 1))) })
  const path = '/v/_kanban/Plan.md'
  for (const id of ['a', 'b']) await kanban.saveBoard(path, editCard(card(id, 1), `Card ${id}`, `Card ${id} today`))
  expect(columnsOf(boardIn(path))).toEqual([['Old card a today'], ['Card c', 'Card b today'], []])
})

test('a board whose lines end as on other systems is shown, and they stay so', async () => {
  const path = '/v/_kanban/Plan.md'
  openVault({ '_kanban/Plan.md': noteOf(plan(card('a'))).replaceAll('\n', '\r\n') })
  expect((await kanban.getBoard(path)).data).toEqual(plan(card('a')))
  await kanban.saveBoard(path, changeCard('a', { text: 'Again' }))
  expect(fake.files.get(path)!.replaceAll('\r\n', '')).not.toMatch(/[\r\n]/)
})

test('a note that only tells of the data of boards is a note', () => {
  const board = noteOf(plan())
  const example = `\`\`\`\`md\n${board}\`\`\`\`\n`
  const begun = '```yorv-kanban\n\n```\n'
  const notes = ['It begins with ```yorv-kanban\n', example, begun]
  expect(notes.map(isKanbanNoteContent)).toEqual(notes.map(() => false))
  expect([board, example + begun + board].map(isKanbanNoteContent)).toEqual([true, true])
})

test.each([
  ['broken JSON', noteOf({}).replace('{}', '{"version": 1,')],
  ['four columns', noteOf({ ...plan(), columns: ['A', 'B', 'C', 'D'] })],
  ['a card without a text', noteOf(plan({ id: 'a' }))],
  ['no end', '```yorv-kanban\n{}'],
])('a board with %s is reported and never written', async (_fault, text) => {
  openVault({ '_kanban/Plan.md': text })
  const path = '/v/_kanban/Plan.md'
  const invalid = { success: false, error: 'Invalid board file' }
  expect(await kanban.getBoard(path)).toEqual(invalid)
  expect(await kanban.addTask(path, 'Lost?', 0)).toEqual(invalid)
  expect(await kanban.saveBoard(path, (board) => ({ ...board, name: 'x' }))).toEqual(invalid)
  expect(fake.files.get(path)).toBe(text)
  expect(updates).toBe(0)
})

test('a new board gets a free file name, and its cards count at once', async () => {
  openVault()
  const made = []
  for (const name of ['Ideas', ' Ideas ', 'Q3: plan?', '///', 'x'.repeat(150), ' ']) {
    const { filePath, error } = await kanban.createBoard(name)
    made.push(filePath?.replace('/v/_kanban/', '') ?? error)
  }
  expect(made).toEqual([
    'Ideas.md',
    'Ideas-1.md',
    'Q3- plan-.md',
    '---.md',
    `${'x'.repeat(100)}.md`,
    'Board name is required',
  ])
  expect(boardIn('/v/_kanban/Q3- plan-.md').name).toBe('Q3: plan?')
  expect(await kanban.addTask('/v/_kanban/Ideas.md', 'Soon', 2)).toMatchObject({ success: true, task: { position: 0 } })
  const { boards } = await kanban.listBoards()
  expect(boards!.find(({ name }) => name === 'Ideas')).toMatchObject({ color: 'blue', task_count: 1 })
})

test('boards of other devices appear in the list with their cards, copies too', async () => {
  const text = noteOf(plan(card('a')))
  openVault({ '_kanban/Plan.md': text, '_kanban/old/Plan copy.md': text, '_kanban/Notes.md': 'no board' })
  const { boards } = await kanban.listBoards()
  expect(boards!.map(({ note_path, task_count }) => [note_path, task_count]).sort()).toEqual([
    ['/v/_kanban/Plan.md', 1],
    ['/v/_kanban/old/Plan copy.md', 1],
  ])
  await kanban.deleteTask('/v/_kanban/old/Plan copy.md', 'a')
  expect(index.getDb().prepare('SELECT note_path FROM action_items').pluck().all()).toEqual(['/v/_kanban/Plan.md'])
  expect(await kanban.deleteBoard('/v/_kanban/Plan.md')).toEqual({ success: true })
  expect((await kanban.listBoards()).boards).toHaveLength(1)
})

test('boards whose files were deleted elsewhere, and those of another vault, leave the list with their cards', async () => {
  openVault({ '_kanban/Plan.md': noteOf(plan(card('a'))), '_kanban/Kept.md': noteOf(plan(card('b'))) })
  await kanban.listBoards()
  await kanbanRepository.upsertBoard(getRuntime().adapters.db, {
    id: 'other',
    notePath: '/other/_kanban/Plan.md',
    name: 'Plan',
    color: 'blue',
    taskCount: 0,
  })
  const { runtimeFsExists } = fake.bridge
  fake.bridge.runtimeFsExists = async (path) => {
    if (!path.startsWith('/v')) throw new Error('Path is outside the vault')
    return runtimeFsExists(path)
  }
  fake.files.delete('/v/_kanban/Plan.md')
  expect((await kanban.listBoards()).boards!.map(({ note_path }) => note_path)).toEqual(['/v/_kanban/Kept.md'])
  expect([...tasksStore.getState().tasks.keys()]).toEqual(['b'])
})

test("the order of a note's cards is read from the vault first, and from the index without it", async () => {
  openVault({ 'Projects/Plan.md': '- [ ] a' })
  const order = (hash: string, position: number) => ({ taskHash: hash, columnStatus: 'todo', position })
  await kanban.setOrder('/v/Projects/Plan.md', [order('a', 1), order('b', 0)])
  const file = '/v/.yorv/kanban-order/Projects/Plan.md.json'
  expect(JSON.parse(fake.files.get(file)!)).toEqual({
    version: 1,
    tasks: { a: { column: 'todo', position: 1 }, b: { column: 'todo', position: 0 } },
  })
  const hashes = async () => (await kanban.getOrder('/v/Projects/Plan.md')).map(({ task_hash }) => task_hash)
  fake.files.set(file, '{"tasks": {"c": {"column": "done", "position": 0}}}')
  expect(await hashes()).toEqual(['c'])
  fake.files.set(file, '{"tasks":')
  expect(await hashes()).toEqual(['b', 'a'])
})
