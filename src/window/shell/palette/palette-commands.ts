import * as icons from 'lucide-react'
import { dashboardController, navigationController, uiStore, type ViewId } from '#core/workspace/index.ts'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { filterCommandsByCapability, isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import type { IconShape } from '#core/ui/index.ts'
import { formatShortcut, type ShortcutId } from '#shared/settings/index.ts'
import { splitPanesController } from '../router/split-panes-controller.ts'
import { exportCurrentNote, exportPresentation, presentCurrentNote } from './current-note.ts'

export type PaletteCategory = 'file' | 'navigation' | 'view' | 'panel' | 'edit' | 'ai'

export interface PaletteCommand {
  id: string
  title: string
  description: string
  category: PaletteCategory
  icon: IconShape
  /** As it is shown; empty for none. */
  shortcut?: string
  /** Other words that people look for. */
  keywords?: string[]
  action(): void
}

export interface PaletteHandlers {
  toggleBacklinksPanel(): void
  toggleOutlinePanel(): void
  openDailyNote(dateOffset: number): unknown
  setCurrentView(view: ViewId): void
  navigateBack(): void
  navigateForward(): void
  toggleZenMode(): void
  setZenMode(on: boolean): void
  onNewNote(): void
  onClose(): void
  onQuickCapture(): void
  onOpenTemplates(): void
  onOpenInsertTemplate(): void
  onOpenSearch(): void
  onOpenSettings(): void
  onOpenMoodPicker(): void
  onNewTask(): void
  onExtractSelectionToNewNote(): void
  /** The keys as the user set them. */
  getBinding(id: ShortcutId): string
}

interface More {
  keys?: ShortcutId
  keywords?: string[]
}

/** All commands of the program, in the order in which an empty search lists them. */
export function buildPaletteCommands(handlers: PaletteHandlers): PaletteCommand[] {
  const { onClose, getBinding, setCurrentView } = handlers
  const label = (binding: string) => (binding ? formatShortcut(binding, isMacPlatform()) : '')
  const panes = splitPanesController

  const command =
    (category: PaletteCategory) =>
    (
      id: string,
      title: string,
      description: string,
      icon: IconShape,
      run: () => unknown,
      more?: More,
    ): PaletteCommand => ({
      id,
      title,
      description,
      category,
      icon,
      keywords: more?.keywords,
      shortcut: more?.keys && label(getBinding(more.keys)),
      action() {
        run()
        onClose()
      },
    })
  const file = command('file')
  const navigation = command('navigation')
  const view = command('view')
  const panel = command('panel')
  const edit = command('edit')
  const show = (id: ViewId) => () => setCurrentView(id)

  function openDashboard() {
    navigationController.openDashboard()
    dashboardController.entered('palette')
  }

  const commands: PaletteCommand[] = [
    navigation(
      'get-started',
      'Help: Get started',
      'Writing, search, appearance, and Markdown examples',
      icons.CircleQuestionMark,
      () => featureService('guide')?.open(),
    ),
    file('new-note', 'New Note', 'Create a new note', icons.FilePlus, handlers.onNewNote, {
      keys: 'shortcuts.newNote',
    }),
    file('quick-capture', 'Quick Capture', 'Quickly capture a thought', icons.Zap, handlers.onQuickCapture, {
      keys: 'shortcuts.quickCapture',
    }),
    file('new-task', 'New Task', 'Capture a to-do', icons.SquareCheck, handlers.onNewTask, {
      keys: 'shortcuts.taskQuickCapture',
      keywords: ['todo', 'to-do', 'action item', 'reminder'],
    }),
    file(
      'open-brainstorm',
      'Open Brainstorm',
      'Create or open your spatial thinking board',
      icons.Workflow,
      () => featureService('new-items')?.openMindMap('command_palette'),
      { keywords: ['mind map', 'mindmap', 'board', 'ideas'] },
    ),
    file(
      'new-diagram',
      'New Diagram',
      'Sketch on an Excalidraw canvas',
      icons.PenTool,
      () => featureService('new-items')?.newDiagram(),
      { keys: 'shortcuts.canvas', keywords: ['sketch', 'draw', 'drawing', 'excalidraw', 'canvas', 'whiteboard'] },
    ),
    file(
      'record-voice',
      'Record Voice Note',
      'Record audio and transcribe it into a note',
      icons.Mic,
      () => uiStore.getState().openVoiceRecorder(),
      { keys: 'shortcuts.voice', keywords: ['voice memo', 'audio', 'dictate', 'microphone'] },
    ),
    file(
      'open-daily-note',
      'Open Daily Note',
      "Open or create today's daily note",
      icons.Calendar,
      () => handlers.openDailyNote(0),
      { keys: 'shortcuts.dailyNote' },
    ),
    file('log-mood', 'Log Mood', "Track how you're feeling", icons.Smile, handlers.onOpenMoodPicker),
    view('mood-history', 'Mood History', 'View mood trends and history', icons.ChartLine, show('mood-history')),
    file(
      'open-templates',
      'New Note from Template',
      'Create a new note from a template',
      icons.LayoutTemplate,
      handlers.onOpenTemplates,
      { keys: 'shortcuts.templates' },
    ),
    file(
      'insert-template',
      'Insert Template into Note',
      'Pick a template and insert it at the cursor',
      icons.FileInput,
      handlers.onOpenInsertTemplate,
      { keys: 'shortcuts.insertTemplate' },
    ),
    edit(
      'extract-selection-to-new-note',
      'Extract to New Note',
      'Move the selected text into a linked note',
      icons.Scissors,
      handlers.onExtractSelectionToNewNote,
      { keys: 'shortcuts.extractSelectionToNewNote' },
    ),
    file('search-notes', 'Search Notes', 'Search notes by name or content', icons.Search, handlers.onOpenSearch, {
      keys: 'shortcuts.search',
    }),
    file(
      'present-note',
      'Present Note',
      'Open the current note as a slide deck',
      icons.Presentation,
      () => presentCurrentNote('palette'),
      { keys: 'shortcuts.presentNote' },
    ),
    file(
      'export-presentation-pdf',
      'Export Presentation as PDF',
      'Render the current note as slides and save as PDF',
      icons.FileDown,
      exportPresentation,
    ),
    file('export-pdf', 'Export as PDF', 'Export current note as PDF', icons.FileDown, () => exportCurrentNote('pdf')),
    file('export-html', 'Export as HTML', 'Export current note as HTML', icons.FileCode, () =>
      exportCurrentNote('html'),
    ),
    file('export-markdown', 'Export as Markdown', 'Export current note as Markdown', icons.FileText, () =>
      exportCurrentNote('markdown'),
    ),
    file('print-note', 'Print Note', 'Print the current note', icons.Printer, () => exportCurrentNote('print')),
    navigation('go-back', 'Go Back', 'Navigate to previous note', icons.ArrowLeft, handlers.navigateBack, {
      keys: 'shortcuts.goBack',
    }),
    navigation('go-forward', 'Go Forward', 'Navigate to next note', icons.ArrowRight, handlers.navigateForward, {
      keys: 'shortcuts.goForward',
    }),
    view('view-files', 'Show All Notes', 'View all notes', icons.Files, show('files')),
    view('view-digest', 'Weekly Digest', 'View your weekly insights and activity', icons.CalendarRange, show('digest')),
    view('view-chat', 'Ask Brain', 'Chat with your knowledge base', icons.MessageCircle, show('chat')),
    view(
      'view-insight',
      'Vault Insight',
      'See patterns and connections across your vault',
      icons.Compass,
      show('insight'),
    ),
    view('view-dashboard', 'Go to Dashboard', 'Your home view', icons.House, openDashboard, {
      keys: 'shortcuts.dashboard',
      keywords: ['home', 'today', 'start'],
    }),
    view(
      'view-visual-maps',
      'Visual Maps',
      'Knowledge graph and activity heatmap',
      icons.ChartNetwork,
      show('visual-maps'),
    ),
    view('view-diary', 'Diary', 'Browse daily notes with a calendar view', icons.BookOpen, show('diary')),
    panel(
      'toggle-outline',
      'Toggle Outline Panel',
      'Show/hide document outline',
      icons.List,
      handlers.toggleOutlinePanel,
      { keys: 'shortcuts.toggleOutline' },
    ),
    panel(
      'toggle-backlinks',
      'Toggle Backlinks Panel',
      'Show/hide backlinks and references',
      icons.Link,
      handlers.toggleBacklinksPanel,
    ),
    navigation(
      'open-settings',
      'Open Settings',
      'Configure Yorv preferences',
      icons.Settings,
      handlers.onOpenSettings,
      { keys: 'shortcuts.settings' },
    ),
    view(
      'split-right',
      'Split Editor Right',
      'Open a second editor pane to the right',
      icons.Columns2,
      () => panes.split('horizontal', 'command_palette'),
      { keys: 'shortcuts.splitRight' },
    ),
    view(
      'split-down',
      'Split Editor Down',
      'Open a second editor pane below',
      icons.Rows2,
      () => panes.split('vertical', 'command_palette'),
      { keys: 'shortcuts.splitDown' },
    ),
    view('close-split', 'Close Split', 'Merge both panes back into one', icons.Square, () =>
      panes.closeSplit('command_palette'),
    ),
    view(
      'close-pane',
      'Close Focused Pane',
      'Close the pane you are in and keep the other',
      icons.SquareX,
      () => panes.closePane(panes.focusedPane(), 'command_palette'),
      { keys: 'shortcuts.closePane' },
    ),
    view(
      'swap-panes',
      'Swap Panes',
      'Exchange what the two panes are showing',
      icons.ArrowLeftRight,
      () => panes.swap('command_palette'),
      { keys: 'shortcuts.swapPanes' },
    ),
    view(
      'move-tab-to-other-pane',
      'Move Tab to Other Pane',
      'Send the active tab to the opposite pane',
      icons.ArrowRightLeft,
      () => panes.moveActiveTabToOtherPane('command_palette'),
      { keys: 'shortcuts.moveTabToOtherPane' },
    ),
    view(
      'reset-split-divider',
      'Reset Split Sizes',
      'Return the divider to an even 50/50',
      icons.AlignCenterVertical,
      () => panes.resetDivider('command_palette'),
    ),
    view(
      'focus-left-pane',
      'Focus Left/Top Pane',
      'Focus the primary editor pane',
      icons.PanelLeft,
      () => panes.focus('primary'),
      { keys: 'shortcuts.focusPrimary' },
    ),
    view(
      'focus-right-pane',
      'Focus Right/Bottom Pane',
      'Focus the secondary editor pane',
      icons.PanelRight,
      () => panes.focus('secondary'),
      { keys: 'shortcuts.focusSecondary' },
    ),
    view('zen-mode', 'Zen Mode', 'Distraction-free fullscreen writing', icons.Maximize, handlers.toggleZenMode, {
      keys: 'shortcuts.zenMode',
    }),
    {
      ...view('gsd-mode', 'GSD Mode', 'Get Shit Done - Zen Mode + Daily Note instantly', icons.Rocket, () => {}),
      shortcut: label('mod+alt+g'),
      action() {
        onClose()
        handlers.setZenMode(true)
        handlers.openDailyNote(0)
      },
    },
  ]
  const hasGuide = !isNativeMobile() && onboardingExperiment.read() !== null
  return filterCommandsByCapability(hasGuide ? commands : commands.slice(1))
}
