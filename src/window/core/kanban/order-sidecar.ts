import { forwardSlashPath, isAtOrBelow, withoutClosingSlashes } from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'

/** A card of a note's task board: its column and its place there. */
export interface KanbanOrderEntry {
  taskHash: string
  columnStatus: string
  position: number
}

export interface KanbanOrderRow {
  note_path: string
  task_hash: string
  column_status: string
  position: number
}

interface KanbanOrder {
  version: 1
  tasks: Record<string, { column: string; position: number }>
}

const EMPTY: KanbanOrder = { version: 1, tasks: {} }

function orderFileOf(vaultPath: string, notePath: string): string {
  const [vault, note] = [withoutClosingSlashes(forwardSlashPath(vaultPath)), forwardSlashPath(notePath)]
  const relative = isAtOrBelow(note, vault) ? note.slice(vault.length) : note
  return `${vault}/.yorv/kanban-order/${relative.replace(/^\/+/, '')}.json`
}

/** The order of a note's cards in a file of the vault, which travels with the notes. */
export const kanbanOrderSidecar = {
  async read(fs: FsDriver, vaultPath: string, notePath: string): Promise<KanbanOrder> {
    const path = orderFileOf(vaultPath, notePath)
    if (!(await fs.exists(path))) return EMPTY
    const text = await fs.readFile(path)
    try {
      const { tasks } = JSON.parse(text) as Partial<KanbanOrder>
      return tasks && typeof tasks === 'object' && !Array.isArray(tasks) ? { version: 1, tasks } : EMPTY
    } catch (error) {
      console.warn('[kanban-order] failed to parse sidecar:', path, error)
      return EMPTY
    }
  },

  async write(fs: FsDriver, vaultPath: string, notePath: string, entries: readonly KanbanOrderEntry[]): Promise<void> {
    const tasks = Object.fromEntries(
      entries.map(({ taskHash, columnStatus, position }) => [taskHash, { column: columnStatus, position }]),
    )
    await fs.writeFile(orderFileOf(vaultPath, notePath), JSON.stringify({ version: 1, tasks }, null, 2))
  },

  asLegacyArray: ({ tasks }: KanbanOrder, notePath: string): KanbanOrderRow[] =>
    Object.entries(tasks)
      .map(([task_hash, { column, position }]) => ({ note_path: notePath, task_hash, column_status: column, position }))
      .sort((one, other) => one.position - other.position),
}
