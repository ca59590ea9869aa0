import { Link, List, Scissors } from 'lucide-react'
import type { Command } from '#core/registry/commands.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { editorPanelsController } from '#core/workspace/index.ts'

export const EDITOR_COMMANDS: readonly Command[] = [
  {
    id: 'extract-selection-to-new-note',
    title: 'Extract to New Note',
    description: 'Move the selected text into a linked note',
    icon: Scissors,
    category: 'edit',
    shortcut: 'shortcuts.extractSelectionToNewNote',
    run: (from) =>
      sendWindowEvent('yorv:extract-selection-to-new-note', { source: from === 'shortcut' ? 'shortcut' : 'palette' }),
  },
  {
    id: 'toggle-outline',
    title: 'Toggle Outline Panel',
    description: 'Show/hide document outline',
    icon: List,
    category: 'panel',
    shortcut: 'shortcuts.toggleOutline',
    run: () => editorPanelsController.toggleOutline(),
  },
  {
    id: 'toggle-backlinks',
    title: 'Toggle Backlinks Panel',
    description: 'Show/hide backlinks and references',
    icon: Link,
    category: 'panel',
    run: () => editorPanelsController.toggleBacklinks(),
  },
]
