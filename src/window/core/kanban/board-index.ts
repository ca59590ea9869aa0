import { NoteModel } from '#shared/database/index.ts'
import { parseKanbanBoard, type KanbanBoardData } from '#shared/notes/index.ts'
import { isAtOrBelow, isLockedFilePath, isMarkdownNotePath, noteBaseName, pathDirName } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { featureService } from '../registry/feature-services.ts'
import { isDiskAway } from '../note-files/disk-away.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { appStore } from '../workspace/app-store.ts'
import { generateBoardId } from './board-file.ts'
import { kanbanRepository } from './kanban-repository.ts'

/** The indexer may not have seen a new file yet, and a card's row needs that of its note. */
async function ensureNoteRow(db: RuntimeDatabase, fs: FsDriver, path: string): Promise<void> {
  if (await NoteModel.find(db, path)) return
  const { created, modified } = await fs.stat(path)
  await NoteModel.upsert(db, { path, title: noteBaseName(path), created: +created, modified: +modified })
}

/**
 * Brings rows and task lists in line with a board. The index holds no word of a locked one, and none of a board whose disk
 * took so long that another vault is open by now.
 */
export async function indexBoard(
  db: RuntimeDatabase,
  fs: FsDriver,
  path: string,
  { name, color, tasks }: KanbanBoardData,
): Promise<void> {
  if (isLockedFilePath(path) || !isAtOrBelow(path, appStore.getState().vaultPath ?? '')) return
  await ensureNoteRow(db, fs, path)
  const board = { id: generateBoardId(), notePath: path, name, color, taskCount: tasks.length }
  await kanbanRepository.upsertBoard(db, board)
  showCardChanges(await kanbanRepository.syncBoardTasks(db, path, tasks))
}

/** The cards of boards stand in the lists of tasks, too. */
export const showCardChanges = (changes: ReadonlyMap<string, ActionItem | null>): void =>
  featureService('task-lists')?.show(changes)

/** A board whose file has gone without `kanbanController.deleteBoard` could be neither opened nor deleted. */
async function forgetBoard(db: RuntimeDatabase, path: string): Promise<void> {
  const cards = await kanbanRepository.getBoardActionItems(db, path)
  await kanbanRepository.deleteBoard(db, path)
  showCardChanges(new Map(cards.map(({ id }) => [id, null])))
}

/** Boards that came from another device, and those that were changed there, get their rows; deleted ones lose them. */
export async function indexBoardsOfFolder(db: RuntimeDatabase, fs: FsDriver, folder: string): Promise<void> {
  const vault = pathDirName(folder)
  // A drive that is not there for now has not lost its boards.
  if (!(await fs.exists(vault))) return
  const files = (await fs.exists(folder)) ? await fs.scanDir(folder) : []
  const indexed = new Map((await kanbanRepository.listBoards(db)).map((row) => [row.note_path, row.updated_at]))
  const present = new Set(files.map(({ path }) => path))
  for (const path of indexed.keys()) {
    if (present.has(path)) continue
    // Boards of another vault don't belong into this index.
    const isOwn = isAtOrBelow(path, vault)
    // The user may have moved it to any other folder.
    if (isOwn && (await fs.exists(path))) files.push(await fs.stat(path))
    else if (!isOwn || !(await isDiskAway(path))) await forgetBoard(db, path)
  }
  for (const { path, isDirectory, modified } of files) {
    if (isDirectory || !isMarkdownNotePath(path)) continue
    const indexedAt = indexed.get(path)
    if (indexedAt && Date.parse(indexedAt) >= +modified) continue
    try {
      const board = parseKanbanBoard(await fs.readFile(path))
      if (board) await indexBoard(db, fs, path, board)
    } catch (error) {
      console.error('[kanban] a board could not be read:', path, error)
    }
  }
}
