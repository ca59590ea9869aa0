import { isBelow, withoutClosingSlashes } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { registerFeatureService } from '../registry/feature-services.ts'
import { sendWindowEvent } from '../registry/window-events.ts'
import { trackEvent, type EventProperties } from '../telemetry/track-event.ts'
import { withCardStatuses, type BoardChange } from './board-changes.ts'
import { indexBoardsOfFolder } from './board-index.ts'
import {
  AddKanbanTaskService,
  CreateKanbanBoardService,
  DeleteKanbanBoardService,
  DeleteKanbanTaskService,
  IndexKanbanBoardService,
  LoadKanbanBoardService,
  SaveKanbanBoardService,
} from './board-services.ts'
import { kanbanRepository, type KanbanBoardRow } from './kanban-repository.ts'
import { kanbanOrderSidecar, type KanbanOrderEntry, type KanbanOrderRow } from './order-sidecar.ts'

declare module '../registry/window-events.ts' {
  interface WindowEvents {
    /** Sent after each change of a board. */
    'kanban-board-updated': undefined
  }
}

declare module '../registry/feature-services.ts' {
  interface FeatureServices {
    boards: {
      /** Indexes the boards among notes that are new or that were changed. */
      index(paths: readonly string[]): Promise<void>
    }
  }
}

const kanbanFolder = (vaultPath: string) => `${withoutClosingSlashes(vaultPath)}/_kanban`

async function notified<Result extends { success: boolean }>(work: Promise<Result>): Promise<Result> {
  const result = await work
  if (result.success) sendWindowEvent('kanban-board-updated')
  return result
}

/**
 * All code reads and changes boards through this controller. It applies each change to the current text of the board's
 * note.
 */
function createKanbanController() {
  const { db, fs, vaultDir } = getRuntime().adapters

  return {
    /** `showKnown` gets the boards of the index, since the disk may take long or fail. */
    async listBoards(showKnown?: (boards: KanbanBoardRow[]) => void): Promise<IpcResult<{ boards: KanbanBoardRow[] }>> {
      try {
        const vaultPath = vaultDir()
        const known = await kanbanRepository.listBoards(db)
        if (known.length > 0) showKnown?.(known)
        if (vaultPath) await indexBoardsOfFolder(db, fs, kanbanFolder(vaultPath))
        return { success: true, boards: await kanbanRepository.listBoards(db) }
      } catch (error) {
        console.error('[kanbanController] listBoards failed:', error)
        return { success: false, error: errorText(error) }
      }
    },
    async createBoard(name: string, color: string = 'blue'): Promise<IpcResult<{ filePath: string }>> {
      const vaultPath = vaultDir()
      if (!vaultPath) return { success: false, error: 'No vault selected' }
      return notified(
        CreateKanbanBoardService.call(db, fs, { vaultPath, folder: kanbanFolder(vaultPath), name, color }),
      )
    },
    /** Brings the cards in the lists of tasks in line with those of these notes that are boards. */
    async indexBoards(paths: readonly string[]): Promise<void> {
      const folder = kanbanFolder(vaultDir() ?? '')
      // The user may have moved a board to any other folder.
      const known = new Set((await kanbanRepository.listBoards(db)).map((row) => row.note_path))
      for (const path of paths)
        if (isBelow(path, folder) || known.has(path)) await IndexKanbanBoardService.call(db, fs, path)
    },
    getBoard: (path: string) => LoadKanbanBoardService.call(db, path),
    saveBoard: (path: string, change: BoardChange) => notified(SaveKanbanBoardService.call(db, fs, path, change)),
    /** Moves cards between columns by their status, as lists of tasks do. */
    setCardStatuses: (path: string, statuses: ReadonlyMap<string, string>) =>
      notified(SaveKanbanBoardService.call(db, fs, path, withCardStatuses(statuses))),
    deleteBoard: (path: string) => notified(DeleteKanbanBoardService.call(db, path)),
    addTask: (path: string, text: string, column: number) =>
      notified(AddKanbanTaskService.call(db, fs, path, text, column)),
    deleteTask: (path: string, id: string) => notified(DeleteKanbanTaskService.call(db, fs, path, id)),

    /** Returns the order that is stored in the vault, or the order in the index if there is none. */
    async getOrder(notePath: string): Promise<KanbanOrderRow[]> {
      const vaultPath = vaultDir()
      try {
        const order = vaultPath ? await kanbanOrderSidecar.read(fs, vaultPath, notePath) : null
        if (order && Object.keys(order.tasks).length) return kanbanOrderSidecar.asLegacyArray(order, notePath)
      } catch (error) {
        console.warn('[kanbanController] failed to read order sidecar:', error)
      }
      return kanbanRepository.getOrder(db, notePath)
    },
    async setOrder(notePath: string, entries: readonly KanbanOrderEntry[]): Promise<true> {
      await kanbanRepository.setOrder(db, notePath, entries)
      const vaultPath = vaultDir()
      try {
        if (vaultPath) await kanbanOrderSidecar.write(fs, vaultPath, notePath, entries)
      } catch (error) {
        console.warn('[kanbanController] failed to write order sidecar:', error)
      }
      return true
    },

    boardCreated: (color: string) => void trackEvent('kanban_board_created', { board_color: color }),
    boardDeleted: () => void trackEvent('kanban_board_deleted'),
    boardOpened: () => void trackEvent('kanban_board_opened'),
    cardMoved: (properties: EventProperties) => void trackEvent('kanban_card_moved', properties),
  }
}

export const kanbanController = createKanbanController()

registerFeatureService('boards', { index: kanbanController.indexBoards })
