import { createElement, Suspense, type ComponentType, type ReactNode } from 'react'
import { fetched } from './fetched.ts'

interface Closes {
  onClose(): void
}

export interface MoodRecord {
  /** From 1 to 5. */
  mood: number
  mood_label: string
  mood_tags: string[]
  mood_note: string
  /** ISO time. */
  mood_logged: string
}

export interface DashboardActions {
  onNewNote(): void
  onOpenSearch(): void
  onQuickCapture(): void
  onOpenDailyNote(): void
  onNewTask(): void
}

/** Screens that features give to the window, and what the window tells each. */
export interface Screens {
  // Over the workspace, while open.
  search: Closes
  'quick-capture': Closes & { initialContent: string; captureSource?: string }
  'task-capture': Closes & { initialText: string; captureSource?: string }
  'mood-picker': Closes & { onSave(record: MoodRecord): void }
  templates: Closes
  'insert-template': Closes
  // Always there; they show themselves when needed.
  'template-prompts': object
  'voice-recorder': object
  scratchpad: { openNote(path: string): void }
  // In the main area, in place of the notes.
  dashboard: DashboardActions
  lifecycle: object
  digest: object
  chat: object
  insight: object
  'visual-maps': object
  diary: object
  'mood-history': object
  tasks: object
  'kanban-manager': object
  'kanban-board': object
  /** In a tab of its own. */
  guide: { kind: 'get-started' | 'markdown-showcase' }
  // In the right bar.
  planner: { surface: 'right_bar' }
  // Whole windows.
  'quick-capture-window': object
  'task-capture-window': object
  onboarding: object
}

export type ScreenName = keyof Screens

// Each screen takes its own properties, which the functions below keep apart.
// oxlint-disable-next-line typescript/no-explicit-any
const screens = new Map<ScreenName, ReturnType<typeof fetched<any>>>()

/** Called by a feature's `entry.ts`; the screen is fetched when it is first shown. */
export const registerScreen = <Name extends ScreenName>(
  name: Name,
  load: () => Promise<{ default: ComponentType<Screens[Name]> }>,
) => void screens.set(name, fetched(load))

/** For a screen that will be needed in a moment. */
export const fetchScreen = (name: ScreenName): void => void screens.get(name)?.load()

export const hasScreen = (name: ScreenName): boolean => screens.has(name)

interface FeatureScreenProps<Name extends ScreenName> {
  name: Name
  given: Screens[Name]
}

/** Draws nothing while the screen is on its way, or its feature isn't part of the program. */
export function FeatureScreen<Name extends ScreenName>({ name, given }: FeatureScreenProps<Name>): ReactNode {
  const screen = screens.get(name)
  return screen ? createElement(Suspense, null, createElement(screen.Screen, given)) : null
}
