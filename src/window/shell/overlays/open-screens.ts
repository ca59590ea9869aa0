import { create } from 'zustand'
import { uiController } from '#core/workspace/index.ts'
import { hasScreen } from '#core/registry/screens.ts'

/** What each screen over the workspace is told when it opens. */
export interface OpenScreens {
  settings: { category?: string }
  search: object
  'quick-capture': { initialContent: string; captureSource?: string }
  'task-capture': { initialText: string; captureSource?: string }
  'whats-new': object
  drawing: { filePath: string }
  presentation: { content: string; source: string }
  feedback: object
  'mood-picker': object
  templates: object
  'insert-template': object
  'command-palette': object
}

type Name = keyof OpenScreens
type Given<Screen extends Name> = object extends OpenScreens[Screen]
  ? [given?: OpenScreens[Screen]]
  : [given: OpenScreens[Screen]]

/** Lost on reload, as an open menu is. */
export const openScreens = create<Partial<OpenScreens>>(() => ({}))

/** Screens of features, with the words for the time until the feature is there. */
const FEATURES = {
  search: 'Search',
  'quick-capture': 'Quick capture',
  'task-capture': 'Task capture',
  'mood-picker': 'The mood picker',
  templates: 'Templates',
  'insert-template': 'Templates',
} as const

const isFeature = (name: Name): name is keyof typeof FEATURES => name in FEATURES

export function openScreen<Screen extends Name>(name: Screen, ...[given]: Given<Screen>): void {
  if (isFeature(name) && !hasScreen(name)) uiController.showToast(`${FEATURES[name]} can't be opened yet`, 'warning')
  else openScreens.setState({ [name]: given ?? {} })
}

export const closeScreen = (name: Name): void => openScreens.setState({ [name]: undefined })

export const toggleScreen = (name: 'search' | 'command-palette'): void =>
  openScreens.getState()[name] ? closeScreen(name) : openScreen(name)
