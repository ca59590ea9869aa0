import { beforeEach, expect, test } from 'vitest'
import { activeTabIdOf, createAppStore, findTab, type PaneId } from '#core/workspace/index.ts'
import { createSplitPanesController } from './split-panes-controller.ts'

let store: ReturnType<typeof createAppStore>
let said: unknown[]
let panes: ReturnType<typeof createSplitPanesController>

beforeEach(() => {
  store = createAppStore()
  said = []
  panes = createSplitPanesController({
    store,
    toast: (message) => said.push(message),
    track: (event, properties) => (said.push([event, properties]), true),
    focusEditor: () => {},
  })
})

const open = (...paths: string[]) => paths.forEach((path) => store.getState().openNote(path, true))
const shown = (pane: PaneId) => findTab(store.getState(), activeTabIdOf(store.getState(), pane))?.path
const pathsOf = (pane: PaneId) =>
  store
    .getState()
    .tabs.filter((tab) => tab.pane === pane)
    .map(({ path }) => path)

test('without a note nothing is split, and one pane takes no commands for two', () => {
  panes.split('horizontal', 'shortcut')
  panes.closeSplit('shortcut')
  panes.closePane('primary', 'shortcut')
  panes.swap('shortcut')
  panes.resetDivider('divider')
  panes.nudgeDivider(10)
  // A board needs the whole page.
  open('/v/a.md', '/v/_kanban/Refit.md')
  panes.split('horizontal', 'tab_context')
  panes.moveTab(store.getState().activeTabId!, 'secondary', 'drag')
  expect(said).toEqual(Array(3).fill('Open a note first, then split the editor'))
  expect(store.getState().splitView).toMatchObject({ enabled: false, dividerPosition: 50 })
})

test('a second split shows the note of the focused pane in the other one; turning the panes keeps both', () => {
  open('/v/a.md')
  panes.split('horizontal', 'shortcut')
  store.getState().openNote('/v/b.md')
  panes.split('vertical', 'pane_menu')
  expect([shown('primary'), shown('secondary')]).toEqual(['/v/a.md', '/v/b.md'])
  panes.split('vertical', 'command_palette')
  expect([shown('primary'), shown('secondary'), panes.focusedPane()]).toEqual(['/v/b.md', '/v/b.md', 'primary'])
  panes.split('vertical', 'command_palette')
  expect(pathsOf('secondary')).toEqual(['/v/b.md'])
  expect(said).toEqual([
    ['split_view_opened', { orientation: 'horizontal', source: 'shortcut' }],
    ['split_view_rotated', { orientation: 'vertical', source: 'pane_menu' }],
  ])
})

test('tabs move between panes and within one, and the last one ends the split', () => {
  open('/v/a.md', '/v/b.md', '/v/c.md')
  const [, b, c] = store.getState().tabs.map(({ id }) => id) as [string, string, string]
  panes.moveTab(c, 'primary', 'drag')
  panes.moveTab('unknown', 'secondary', 'drag')
  panes.moveTab(c, 'secondary', 'drag', { orientation: 'vertical' })
  panes.moveTab(b, 'primary', 'drag', { targetIndex: 0 })
  expect([pathsOf('primary'), pathsOf('secondary'), store.getState().splitView.orientation]).toEqual([
    ['/v/b.md', '/v/a.md'],
    ['/v/c.md'],
    'vertical',
  ])
  panes.moveActiveTabToOtherPane('shortcut')
  expect([pathsOf('primary').length, store.getState().splitView.enabled, store.getState().activeTabId]).toEqual([
    3,
    false,
    c,
  ])
  expect(said).toEqual([
    ['split_tab_moved', { to_pane: 'secondary', source: 'drag' }],
    ['tab_reordered', { pane: 'primary', source: 'drag' }],
    ['split_tab_moved', { to_pane: 'primary', source: 'shortcut' }],
  ])
})

test('the divider stays between its ends', () => {
  open('/v/a.md')
  panes.split('horizontal', 'shortcut')
  const positions = [75, 10, 80, 10, -100].map((delta, at) => {
    if (at === 0) panes.setDividerPosition(delta)
    else panes.nudgeDivider(delta)
    return store.getState().splitView.dividerPosition
  })
  panes.resetDivider('divider')
  expect([...positions, store.getState().splitView.dividerPosition]).toEqual([75, 80, 80, 80, 20, 50])
})
