import {
  BookOpen,
  CalendarDays,
  House,
  ListTodo,
  MessageCircle,
  Mic,
  NotebookPen,
  PenTool,
  Sparkles,
  SquareKanban,
  Wrench,
} from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'
import type { ShortcutId } from '#shared/settings/index.ts'
import type { FloatingMenuActions } from './use-floating-menu-actions.ts'

export interface FloatingMenuEntry {
  icon: IconShape
  label: string
  shortcut?: ShortcutId
  isActive?: boolean
  /** New, and not tried yet. */
  pulse?: boolean
  /** The menu stays, so that the same place leads back. */
  staysOpen?: boolean
  tourTarget?: string
  run(): void
}

/** The first three are shown as soon as the pointer comes near. */
export const PRIMARY_ENTRIES = 3

export function floatingMenuEntries(actions: FloatingMenuActions, openToolbox: () => void): FloatingMenuEntry[] {
  const { currentView, dashboardLens } = actions
  const isDashboard = currentView === 'files' && !actions.activeTabId
  const isReflecting = dashboardLens === 'reflect'
  return [
    {
      icon: House,
      label: 'Dashboard',
      shortcut: 'shortcuts.dashboard',
      run: actions.onDashboard,
      isActive: isDashboard && !isReflecting,
      tourTarget: 'dashboard',
    },
    {
      icon: ListTodo,
      label: 'Tasks',
      shortcut: 'shortcuts.tasks',
      run: actions.onTasks,
      isActive: currentView === 'tasks',
    },
    {
      icon: MessageCircle,
      label: 'Ask Brain',
      shortcut: 'shortcuts.askBrain',
      run: actions.onAskBrain,
      isActive: currentView === 'chat',
      pulse: actions.askBrainPulse,
      staysOpen: true,
      tourTarget: 'ask-brain',
    },
    { icon: Wrench, label: 'Toolbox', run: openToolbox, staysOpen: true },
    { icon: Mic, label: 'Voice', shortcut: 'shortcuts.voice', run: actions.onVoice },
    { icon: Sparkles, label: 'Reflect', run: actions.onReflect, isActive: isDashboard && isReflecting },
    {
      icon: SquareKanban,
      label: 'Kanban',
      shortcut: 'shortcuts.kanban',
      run: actions.onKanban,
      isActive: currentView.startsWith('kanban-'),
    },
    {
      icon: NotebookPen,
      label: 'Jot',
      shortcut: 'shortcuts.toggleScratchpad',
      run: actions.onScratchpad,
      isActive: actions.scratchpadOpen,
      pulse: actions.scratchpadPulse,
    },
    { icon: PenTool, label: 'Canvas', shortcut: 'shortcuts.canvas', run: actions.onCanvas },
    { icon: CalendarDays, label: 'Daily Note', shortcut: 'shortcuts.dailyNote', run: actions.onDailyNote },
    {
      icon: BookOpen,
      label: 'Diary',
      shortcut: 'shortcuts.diary',
      run: actions.onDiary,
      isActive: currentView === 'diary',
    },
  ]
}
