import { Calendar, CalendarDays, FileCode, FileDown, FilePlus, FileText, Printer, Search } from 'lucide-react'
import type { ExportFormat } from '#core/export/index.ts'
import type { Command } from '#core/registry/commands.ts'
import { hasOverlay, toggleOverlay } from '#core/registry/overlays.ts'
import { sidebarPanels } from '#core/registry/views.ts'
import { activeNote } from '#core/workspace/index.ts'
import { exportNoteAt } from '../note-actions.ts'
import { newNote, newNoteByEvent, openDailyNote, openSearch, startSearch } from '../actions.ts'

const hasSearch = () => sidebarPanels.find('search') !== undefined

async function searchWords() {
  startSearch()
  await sidebarPanels.find('search')?.load()
  setTimeout(() => {
    const field = document.querySelector<HTMLInputElement>('[data-tour-target="search"] input')
    if (!field) return
    // React replaces the field's setter, and would not notice the change with it.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, '#')
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.focus()
  }, 100)
}

const exportCurrentNote = (format: ExportFormat) => exportNoteAt(activeNote()?.path, format)

export const NOTE_COMMANDS: readonly Command[] = [
  {
    id: 'new-note',
    title: 'New Note',
    description: 'Create a new note',
    icon: FilePlus,
    category: 'file',
    shortcut: 'shortcuts.newNote',
    event: 'yorv:new-note',
    run: (from) => (from === 'event' ? newNoteByEvent() : newNote()),
  },
  {
    id: 'open-daily-note',
    title: 'Open Daily Note',
    description: "Open or create today's daily note",
    icon: Calendar,
    category: 'file',
    shortcut: 'shortcuts.dailyNote',
    event: 'yorv:open-daily-note',
    menu: { label: 'Daily Note', icon: CalendarDays, action: 'daily_note' },
    run: () => openDailyNote(),
  },
  {
    id: 'search-notes',
    title: 'Search Notes',
    description: 'Search notes by name or content',
    keywords: ['find'],
    icon: Search,
    category: 'file',
    shortcut: 'shortcuts.search',
    event: 'yorv:open-search',
    isAvailable: () => hasOverlay('search') || hasSearch(),
    run: (from) => (from === 'shortcut' && hasOverlay('search') ? toggleOverlay('search') : openSearch()),
  },
  {
    id: 'find-in-files',
    title: 'Find in Files',
    shortcut: 'shortcuts.findInFiles',
    event: 'yorv:open-vault-search',
    isAvailable: hasSearch,
    run: startSearch,
  },
  {
    id: 'word-search',
    title: 'Word Search',
    shortcut: 'shortcuts.wordSearch',
    isAvailable: hasSearch,
    run: searchWords,
  },
  {
    id: 'export-pdf',
    title: 'Export as PDF',
    description: 'Export current note as PDF',
    icon: FileDown,
    category: 'file',
    run: () => exportCurrentNote('pdf'),
  },
  {
    id: 'export-html',
    title: 'Export as HTML',
    description: 'Export current note as HTML',
    icon: FileCode,
    category: 'file',
    run: () => exportCurrentNote('html'),
  },
  {
    id: 'export-markdown',
    title: 'Export as Markdown',
    description: 'Export current note as Markdown',
    icon: FileText,
    category: 'file',
    run: () => exportCurrentNote('markdown'),
  },
  {
    id: 'print-note',
    title: 'Print Note',
    description: 'Print the current note',
    icon: Printer,
    category: 'file',
    run: () => exportCurrentNote('print'),
  },
]
