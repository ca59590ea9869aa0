import { Columns3, Ellipsis, Plus, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { kanbanController, type KanbanBoardRow } from '#core/kanban/index.ts'
import { Button, EmptyState, IconButton, showMenu, ViewHeader } from '#core/ui/index.ts'
import { appStore, navigationController } from '#core/workspace/index.ts'
import { withoutSystemCall } from '#shared/files/index.ts'
import { colorStyle } from './board-colors.ts'
import { deleteBoard } from './delete-board.ts'
import { NewBoardDialog } from './new-board-dialog.tsx'
import styles from './kanban.module.css'

function openBoard(path: string) {
  kanbanController.boardOpened()
  navigationController.openKanbanBoard(path)
}

const BoardTile = ({ board, onDeleted }: { board: KanbanBoardRow; onDeleted(): void }) => (
  <li className={`near-here ${styles.tile}`} style={colorStyle(board.color)}>
    <button type="button" onClick={() => openBoard(board.note_path)}>
      <b className="cut">{board.name}</b>
      <span>{`${board.task_count} ${board.task_count === 1 ? 'task' : 'tasks'}`}</span>
    </button>
    <IconButton
      icon={Ellipsis}
      label={`Actions for ${board.name}`}
      className="near"
      aria-haspopup="menu"
      onClick={({ currentTarget }) => {
        const run = async () => (await deleteBoard(board.note_path)) && onDeleted()
        void showMenu([{ label: 'Delete', icon: Trash2, danger: true, run: () => void run() }], currentTarget)
      }}
    />
  </li>
)

/** The list of boards. */
export default function KanbanManager() {
  const [boards, setBoards] = useState<KanbanBoardRow[] | null>(null)
  const [failure, setFailure] = useState<string>()
  const [isCreating, setCreating] = useState(() => appStore.getState().pendingNewProject)

  useEffect(() => {
    let isShown = true
    const show = (found: KanbanBoardRow[]) => void (isShown && setBoards(found))
    void kanbanController.listBoards(show).then(({ boards: found, error }) => {
      if (found) show(found)
      else if (isShown) setFailure(withoutSystemCall(error ?? ''))
    })
    return () => void (isShown = false)
  }, [])
  useEffect(() => {
    appStore.getState().setPendingNewProject(false)
    return appStore.subscribe(({ pendingNewProject, setPendingNewProject }) => {
      if (!pendingNewProject) return
      setPendingNewProject(false)
      setCreating(true)
    })
  }, [])

  const create = () => setCreating(true)
  return (
    <div className={styles.manager}>
      <ViewHeader title="Projects" icon={Columns3}>
        <Button kind="plain" icon={Plus} onClick={create}>
          New Board
        </Button>
      </ViewHeader>
      {!boards && failure === undefined && <p className={styles.loading}>Loading boards...</p>}
      {!boards && failure !== undefined && (
        <div className="middle">
          <EmptyState icon={Columns3} title="The boards can't be listed">
            {failure}
          </EmptyState>
        </div>
      )}
      {boards?.length === 0 && (
        <div className="middle">
          <EmptyState icon={Columns3} title="No boards yet">
            Create your first Kanban board to get started
            <Button kind="main" onClick={create}>
              Create Board
            </Button>
          </EmptyState>
        </div>
      )}
      {!!boards?.length && (
        <ul className={styles.tiles}>
          {boards.map((board) => (
            <BoardTile
              key={board.id}
              board={board}
              onDeleted={() => setBoards((shown) => shown && shown.filter(({ id }) => id !== board.id))}
            />
          ))}
        </ul>
      )}
      {isCreating && (
        <NewBoardDialog onClose={() => setCreating(false)} onCreated={navigationController.openKanbanBoard} />
      )}
    </div>
  )
}
