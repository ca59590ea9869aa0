import { expect, test } from 'vitest'
import { noteRecords } from '#core/note-files/index.ts'
import { presentationFileName } from './current-note.ts'
import { buildPaletteCommands, type PaletteHandlers } from './palette-commands.ts'
import { createCommandSearch, groupCommands } from './search-commands.ts'
import { searchNoteNames, type NoteHit } from './search-note-names.ts'

const bindings: Record<string, string> = { 'shortcuts.newNote': 'mod+n', 'shortcuts.search': '' }
const done: string[] = []
const handlers = new Proxy({} as PaletteHandlers, {
  get: (_, name: string) =>
    name === 'getBinding' ? (id: string) => bindings[id] ?? 'mod+9' : () => void done.push(name),
})
const commands = buildPaletteCommands(handlers)

test('all commands are there, in the groups of their first ones', () => {
  expect(groupCommands(commands).map(({ category, commands: inside }) => [category, inside.length])).toEqual([
    ['file', 17],
    ['view', 19],
    ['edit', 1],
    ['navigation', 3],
    ['panel', 2],
  ])
  const shown = (id: string) => commands.find((command) => command.id === id)?.shortcut
  expect([shown('new-note'), shown('search-notes'), shown('log-mood'), shown('gsd-mode')]).toEqual([
    'Ctrl+N',
    '',
    undefined,
    'Ctrl+Alt+G',
  ])
})

test('the palette is closed after a command, and before the one that fills the screen', () => {
  commands.find(({ id }) => id === 'zen-mode')!.action()
  commands.find(({ id }) => id === 'gsd-mode')!.action()
  expect(done).toEqual(['toggleZenMode', 'onClose', 'onClose', 'setZenMode', 'openDailyNote'])
})

test.each([
  ['todo', 'new-task'],
  ['whiteboard', 'new-diagram'],
  ['split rigth', 'split-right'],
  ['html', 'export-html'],
  ['split', 'split-right'],
])('"%s" finds %s first', (words, id) => {
  expect(createCommandSearch(commands)(words)[0]?.id).toBe(id)
})

test('words that fit nothing find nothing, and none find all', () => {
  const search = createCommandSearch(commands)
  expect([search('qqqqzzzz').length, search('  ').length]).toEqual([0, 42])
})

test('notes are found by their names, the closest first', async () => {
  const names = ['The plan', 'Explanation', 'Plan', 'Planning', 'Other', 'Plan.excalidraw']
  const notes = [
    ...names.map((name) => noteRecords.fromPath(`/v/${name}.md`)),
    { ...noteRecords.fromPath('/v/plan'), isDirectory: true },
  ]
  let hits: NoteHit[] = []
  await searchNoteNames(notes, ' plan', (found) => (hits = found))
  expect(hits.map(({ path }) => path.slice(3))).toEqual([
    'Plan.md',
    'Plan.excalidraw.md',
    'Planning.md',
    'The plan.md',
    'Explanation.md',
  ])
})

test('a title becomes the name of a file', () => {
  expect(presentationFileName('Q&A: plans')).toBe('Q&A- plans.pdf')
})
