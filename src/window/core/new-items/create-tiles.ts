import { CalendarDays, FilePlus, Mic, PenTool, SquareCheckBig, Workflow } from 'lucide-react'
import type { ShortcutId } from '#shared/settings/index.ts'
import { isNativeMobile } from '../platform/index.ts'
import { commandFor, runCommand } from '../registry/commands.ts'
import type { IconShape } from '../ui/parts/icon.tsx'
import { dashboardController } from '../workspace/index.ts'

interface CreateTile {
  id: 'note' | 'daily_note' | 'task' | 'mind_map' | 'diagram' | 'voice'
  label: string
  icon: IconShape
  /** `useKeysOf` has its keys. */
  shortcut?: ShortcutId
  /** The tile is offered as long as this command is. */
  command: string
}

const CREATE_TILES: readonly CreateTile[] = [
  { id: 'note', label: 'Empty note', icon: FilePlus, shortcut: 'shortcuts.newNote', command: 'new-note' },
  {
    id: 'daily_note',
    label: 'Daily log',
    icon: CalendarDays,
    shortcut: 'shortcuts.dailyNote',
    command: 'open-daily-note',
  },
  { id: 'task', label: 'New task', icon: SquareCheckBig, shortcut: 'shortcuts.taskQuickCapture', command: 'new-task' },
  { id: 'mind_map', label: 'Mind map', icon: Workflow, command: 'open-brainstorm' },
  { id: 'diagram', label: 'Diagram', icon: PenTool, shortcut: 'shortcuts.canvas', command: 'new-diagram' },
  { id: 'voice', label: 'Voice record', icon: Mic, shortcut: 'shortcuts.voice', command: 'record-voice' },
]

/**
 * Returns what a screen offers to begin, without what isn't part of the program. `surface` is the screen's name in
 * telemetry.
 */
export const createTileActions = (surface: 'grid' | 'sheet') =>
  CREATE_TILES.filter(({ command }) => commandFor(command)).map((tile, position) => ({
    ...tile,
    onPress() {
      const platform = isNativeMobile() ? 'mobile' : 'desktop'
      dashboardController.createTileClicked({ tile: tile.id, position, platform, surface })
      void runCommand(tile.command, 'menu')
    },
  }))

export type CreateTileAction = ReturnType<typeof createTileActions>[number]
