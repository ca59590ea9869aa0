import { expect, test, vi } from 'vitest'
import { dailyNotesController } from '#core/daily-notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import '#editor/entry.ts'
import '#features/search/entry.ts'
import '#features/slides/entry.ts'
import '#features/templates/entry.ts'
import { registerCommand, runCommand, type CommandCategory } from '#core/registry/commands.ts'
import { keysOfCommand, settingsStore } from '#core/settings/index.ts'
import '../commands/index.ts'
import { paletteCommands } from './palette-commands.ts'
import { createCommandSearch, groupCommands } from './search-commands.ts'

/** What stands in the list only with its feature. */
const OF_FEATURES: [id: string, title: string, description: string, category: CommandCategory, keywords?: string[]][] =
  [
    ['quick-capture', 'Quick Capture', 'Quickly capture a thought', 'file'],
    ['new-task', 'New Task', 'Capture a to-do', 'file', ['todo', 'to-do', 'action item', 'reminder']],
    ['open-brainstorm', 'Open Brainstorm', 'Create or open your spatial thinking board', 'file', ['mind map', 'board']],
    [
      'new-diagram',
      'New Diagram',
      'Sketch on an Excalidraw canvas',
      'file',
      ['sketch', 'draw', 'canvas', 'whiteboard'],
    ],
    ['record-voice', 'Record Voice Note', 'Record audio and transcribe it into a note', 'file', ['audio', 'dictate']],
    ['log-mood', 'Log Mood', "Track how you're feeling", 'file'],
    ['mood-history', 'Mood History', 'View mood trends and history', 'view'],
    ['view-digest', 'Weekly Digest', 'View your weekly insights and activity', 'view'],
    ['view-chat', 'Ask Brain', 'Chat with your knowledge base', 'view'],
    ['view-insight', 'Vault Insight', 'See patterns and connections across your vault', 'view'],
    ['view-visual-maps', 'Visual Maps', 'Knowledge graph and activity heatmap', 'view'],
    ['view-diary', 'Diary', 'Browse daily notes with a calendar view', 'view'],
  ]
for (const [id, title, description, category, keywords] of OF_FEATURES)
  registerCommand({ id, title, description, category, keywords, run() {} })
const commands = paletteCommands()

test('all commands are there, in the groups of their first ones', () => {
  expect(groupCommands(commands).map(({ category, commands: inside }) => [category, inside.length])).toEqual([
    ['file', 17],
    ['view', 19],
    ['edit', 1],
    ['navigation', 3],
    ['panel', 2],
  ])
  settingsStore.setState(({ settings }) => ({ settings: { ...settings, 'shortcuts.search': '' } }))
  const shown = (id: string) => keysOfCommand(commands.find((command) => command.id === id)!)
  expect([shown('new-note'), shown('search-notes'), shown('log-mood'), shown('gsd-mode')]).toEqual([
    'Ctrl+N',
    '',
    '',
    'Ctrl+Alt+G',
  ])
  const inNote = (id: string) =>
    keysOfCommand(
      commands.find((command) => command.id === id)!,
      true,
    )
  // There, Ctrl+D selects the next occurrence of a word.
  expect([shown('open-daily-note'), ...['open-daily-note', 'new-note', 'gsd-mode'].map(inNote)]).toEqual([
    'Ctrl+D',
    '',
    'Ctrl+N',
    'Ctrl+Alt+G',
  ])
})

test('GSD mode begins writing where zen mode only changes the window', () => {
  const done: string[] = []
  vi.spyOn(uiController, 'toggleZenMode').mockImplementation(() => void done.push('toggleZenMode'))
  vi.spyOn(uiController, 'setZenMode').mockImplementation(() => void done.push('setZenMode'))
  vi.spyOn(dailyNotesController, 'open').mockImplementation(async () => {
    done.push('openDailyNote')
    return { success: true, path: '/v/today.md', created: false }
  })
  runCommand('zen-mode', 'palette')
  runCommand('gsd-mode', 'palette')
  expect(done).toEqual(['toggleZenMode', 'setZenMode', 'openDailyNote'])
})

test.each([
  ['todo', 'new-task'],
  ['whiteboard', 'new-diagram'],
  ['html', 'export-html'],
  ['split', 'split-right'],
  ['back', 'go-back'],
  ['notes find', 'search-notes'],
  // Enter runs no command that only looks like the words.
  ['split rigth', 'split-right', true],
  ['delete', 'extract-selection-to-new-note', true],
  ['link', 'toggle-backlinks', true],
])('"%s" finds %s first', (words, id, isGuess = false) => {
  const { items, areGuesses } = createCommandSearch(commands)(words)
  expect([items[0]?.id, areGuesses]).toEqual([id, isGuess])
})

test('words that fit nothing find nothing, and none find all', () => {
  const search = createCommandSearch(commands)
  expect([search('qqqqzzzz').items.length, search('  ').items.length]).toEqual([0, 42])
})
