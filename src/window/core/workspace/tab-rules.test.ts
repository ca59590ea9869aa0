import { expect, test } from 'vitest'
import { createAppStore, type AppState } from './app-store.ts'
import { tabsOfPane, type PaneId, type WorkspaceTab } from './tab-list.ts'

/**
 * Tabs as they are seen: "!a [b] c | >[d]" is a pinned note a, the active b, and beside them, with the focus, a pane
 * that shows d. A dash is an empty tab. Tabs go by the name of their first note.
 */
function arrange(picture: string) {
  const store = createAppStore()
  const panes = picture.split(' | ')
  const active: Record<string, string> = {}
  const tabs = panes.flatMap((pane, side) =>
    pane
      .split(' ')
      .filter(Boolean)
      .map((text): WorkspaceTab => {
        const name = text.replace(/[!>[\]]/g, '')
        const path = name === '-' ? null : name
        if (text.includes('[')) active[side] = name
        const history = path ? [path] : []
        return {
          id: name,
          path,
          history,
          historyIndex: history.length - 1,
          lastAccess: new Date(0),
          pane: side ? 'secondary' : 'primary',
          pinned: text.includes('!'),
        }
      }),
  )
  store.setState(({ splitView }) => ({
    tabs,
    activeTabId: active[0] ?? null,
    splitView: {
      ...splitView,
      enabled: panes.length > 1,
      activeSecondaryTabId: active[1] ?? null,
      focusedPane: panes[1]?.includes('>') ? 'secondary' : 'primary',
    },
  }))
  return store
}

function draw({ tabs, activeTabId, splitView }: AppState): string {
  const side = (pane: PaneId, active: string | null) =>
    (splitView.focusedPane === pane && pane === 'secondary' ? '>' : '') +
    tabsOfPane(tabs, pane)
      .map(({ id, path, pinned }) => (pinned ? '!' : '') + (id === active ? `[${path ?? '-'}]` : (path ?? '-')))
      .join(' ')
  const primary = side('primary', activeTabId)
  return splitView.enabled || splitView.activeSecondaryTabId || tabs.some(({ pane }) => pane === 'secondary')
    ? `${primary} | ${side('secondary', splitView.activeSecondaryTabId)}`
    : primary
}

const duplicates = { allowDuplicateTabs: true }

test.each<[string, (state: AppState) => void, string]>([
  // Opening
  ['', (state) => state.openNote('x'), '[x]'],
  ['a [b]', (state) => state.openNote('x'), 'a [x]'],
  ['a [b]', (state) => state.openNote('x', true), 'a b [x]'],
  ['a ![b]', (state) => state.openNote('x'), 'a !b [x]'],
  ['!a [b]', (state) => state.openNote('a', true, duplicates), '![a] b'],
  ['a [b]', (state) => state.openNote('a', true), '[a] b'],
  ['a [b]', (state) => state.openNote('a', true, duplicates), 'a b [a]'],
  ['a [b]', (state) => state.openNote('b', false, duplicates), 'a [b]'],
  ['[a] | >[b]', (state) => state.openNote('a'), '[a] | >[a]'],
  ['[a]', (state) => state.openNewTab(), 'a [-]'],
  // Closing
  ['a b [c]', (state) => state.closeTab('c'), '[a] b'],
  ['a !b [c]', (state) => state.closeTab('c'), 'a ![b]'],
  ['![a] b', (state) => state.closeTab('a'), '![a] b'],
  ['[a] | >b [c]', (state) => state.closeTab('c'), '[a] | >[b]'],
  ['[a] | >[b]', (state) => state.closeTab('b'), '[a]'],
  ['[a] | b >[c]', (state) => state.closeTab('a'), 'b [c]'],
  ['!a [b] c | [d] e', (state) => state.closeAllTabs('b'), '![a] | [d] e'],
  ['!a b [c] d', (state) => state.closeOtherTabs('b'), '!a [b]'],
  ['!a ![b] c', (state) => state.closeOtherTabs('a'), '!b ![a]'],
  ['a b [c] d | [e]', (state) => state.closeTabsToRight('b'), 'a [b] | [e]'],
  ['a [b]', (state) => state.closeOtherTabs('gone'), 'a [b]'],
  // Pins and order
  ['!a b [c]', (state) => state.pinTab('c'), '!a ![c] b'],
  ['!a !b c', (state) => state.togglePinTab('a'), '!b a c'],
  ['!a b c', (state) => state.reorderTabs(2, 0), '!c !a b'],
  ['a b | c d', (state) => state.reorderTabsInPane('secondary', 0, 1), 'a b | d c'],
  ['!a b', (state) => state.reorderTabs(0, 5), '!a b'],
  // Two panes
  ['-', (state) => state.toggleSplitView(), '-'],
  ['[a] b', (state) => state.toggleSplitView(), '[a] b | >[a]'],
  ['[a] | >[b]', (state) => state.toggleSplitView('horizontal'), '[a] b'],
  ['[a] | >[b]', (state) => state.toggleSplitView('vertical'), '[a] | >[b]'],
  [
    '[a] b',
    (state) => {
      state.toggleSplitView()
      state.closeSplitView()
    },
    '[a] b',
  ],
  [
    '[a] b',
    (state) => {
      state.toggleSplitView()
      state.openNote('c', true)
      state.toggleSplitView()
    },
    '[a] b c',
  ],
  [
    'a [b]',
    (state) => {
      state.openNoteInPane('a', 'secondary')
      state.moveTabToPane('b', 'secondary')
      state.moveTabToPane('a', 'secondary')
    },
    'b [a]',
  ],
  ['[a] | >[b] c', (state) => state.swapPanes(), '[b] c | [a]'],
  ['!a [b] | >!c [d]', (state) => state.closePane('secondary'), '!a !c [b]'],
  ['!a [b] | >!c [d]', (state) => state.closePane('primary'), '!c !a [d]'],
  ['[a] b', (state) => state.openNoteInPane('x', 'secondary'), '[a] b | >[x]'],
  ['a [-]', (state) => state.openNoteInPane('x', 'secondary'), '[a] - | >[x]'],
  ['[-] | >[b]', (state) => state.openNoteInPane('x', 'secondary'), '[x] b'],
  ['[a] | >![b]', (state) => state.openNoteInPane('x', 'secondary'), '[a] | >![x]'],
  ['[a] | >[b]', (state) => state.openNoteInPane('a', 'primary'), '[a] | [b]'],
  ['a [b] c', (state) => state.moveTabToPane('b', 'secondary'), 'a [c] | >[b]'],
  // A board has the page for itself, and the panes stay as they were.
  [
    '[a] | >[b]',
    (state) => {
      state.openNote('board')
      state.openKanbanBoard('board')
    },
    '[a] | >[b]',
  ],
  ['[a] | b >[board]', (state) => state.openKanbanBoard('board'), '[a] | >[b] board'],
  ['[a] | >[board]', (state) => state.openKanbanBoard('board'), 'a'],
  [
    'board a [b]',
    (state) => {
      state.openKanbanBoard('board')
      state.openNoteInPane('x', 'secondary')
    },
    'board [a] b | >[x]',
  ],
  [
    '[board]',
    (state) => {
      state.openKanbanBoard('board')
      state.openNoteInPane('x', 'secondary')
    },
    'board [x]',
  ],
  ['a _kanban/b [c]', (state) => state.moveTabToPane('a', 'secondary'), '_kanban/b [c] | >[a]'],
  ['_kanban/b [a]', (state) => state.moveTabToPane('a', 'secondary'), '_kanban/b [a]'],
  ['[a] | !b [c]', (state) => state.moveTabToPane('a', 'secondary', { targetIndex: 0 }), '!b [a] c'],
  ['!a [b] | [c]', (state) => state.moveTabToPane('c', 'primary'), '!a b [c]'],
  ['!a b [c]', (state) => state.moveTabToPane('c', 'primary', { targetIndex: 0 }), '![c] !a b'],
])('%s', (before, act, after) => {
  const store = arrange(before)
  act(store.getState())
  expect(draw(store.getState())).toBe(after)
})

test('a tab goes back and forth through its notes, and a new one ends the way forward', () => {
  const store = arrange('[a]')
  const { openNote, navigateBack, navigateForward } = store.getState()
  openNote('b')
  openNote('c')
  navigateBack()
  navigateBack()
  navigateBack()
  expect(store.getState().tabs[0]!.path).toBe('a')
  navigateForward()
  navigateBack()
  openNote('d')
  navigateForward()
  expect(store.getState().tabs[0]).toMatchObject({ path: 'd', history: ['a', 'd'], historyIndex: 1 })
})

test('a note takes the place of a guide', () => {
  const store = arrange('[-]')
  store.setState(({ tabs }) => ({ tabs: tabs.map((tab) => ({ ...tab, kind: 'get-started' as const })) }))
  store.getState().openNoteInPane('a', 'primary')
  expect(store.getState().tabs[0]!.kind).toBeUndefined()
})
