import { useEffect, useRef, useState } from 'react'
import {
  cardsOfColumn,
  INVALID_BOARD,
  kanbanController,
  withCardBack,
  type BoardChange,
  type KanbanBoardData,
} from '#core/kanban/index.ts'
import { useVaultReturns } from '#core/vault/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'

type Answer = IpcResult<{ data: KanbanBoardData }>

/**
 * The board on show. A change appears at once, and is applied to the file as it is by then; once all changes are written,
 * the page shows what the file holds.
 */
export function useBoard(path: string) {
  const [board, setBoard] = useState<KanbanBoardData | null>(null)
  const [state, setState] = useState<'loading' | 'shown' | 'missing' | 'damaged'>('loading')
  const [isSaving, setSaving] = useState(false)
  const changes = useRef({ running: 0, failed: false })
  /** What the file held when it could last be read. A change that could not be written goes back to it. */
  const stored = useRef<KanbanBoardData | null>(null)
  const isDeleted = useRef(false)
  const returns = useVaultReturns()
  // A protected board disappears when it is locked.
  const unlockedRoots = appStore(({ unlockedProtectedRoots }) => unlockedProtectedRoots)

  function show({ success, data, error }: Answer) {
    if (changes.current.running) return
    if (success) stored.current = data
    setBoard(stored.current)
    if (success) setState('shown')
    else setState(error === INVALID_BOARD ? 'damaged' : 'missing')
  }
  useEffect(() => {
    let isWanted = true
    // Words of a locked board must not stay.
    if (isLockedFilePath(path)) stored.current = null
    void kanbanController.getBoard(path).then((answer) => isWanted && show(answer))
    return () => void (isWanted = false)
  }, [path, unlockedRoots, returns])

  async function write<Result extends Answer>(work: Promise<Result>): Promise<Result> {
    const { current } = changes
    current.running++
    setSaving(true)
    const result = await work
    current.running--
    if (result.data) stored.current = result.data
    if (!result.success) {
      current.failed = true
      uiController.showToast(`The board could not be changed: ${result.error}`, 'error')
    }
    if (current.running) return result
    setSaving(false)
    show(current.failed ? await kanbanController.getBoard(path) : result)
    current.failed = false
    return result
  }

  function change(edit: BoardChange) {
    if (isDeleted.current) return
    setBoard((shown) => shown && edit(shown))
    void write(kanbanController.saveBoard(path, edit))
  }

  return {
    board,
    state,
    isSaving,
    /** What was still being typed on a deleted board has nowhere to go. */
    forget: () => void (isDeleted.current = true),
    change,
    addTask: async (text: string, column: number) =>
      isDeleted.current || (await write(kanbanController.addTask(path, text, column))).success,
    async deleteTask(id: string) {
      const card = board?.tasks.find((task) => task.id === id)
      const place = card ? cardsOfColumn(board!.tasks, card.column).indexOf(card) : 0
      setBoard((shown) => shown && { ...shown, tasks: shown.tasks.filter((task) => task.id !== id) })
      const { success } = await write(kanbanController.deleteTask(path, id))
      if (!success || !card) return
      uiController.showToast('Card deleted', 'info', {
        label: 'Undo',
        onPress: () => change(withCardBack(card, place)),
      })
    },
  }
}
