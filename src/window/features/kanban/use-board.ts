import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import {
  cardsOfColumn,
  followBoard,
  INVALID_BOARD,
  kanbanController,
  moveCardBack,
  withCardBack,
  withCardsHeld,
  type BoardChange,
  type KanbanBoardData,
} from '#core/kanban/index.ts'
import { onNoteChanged } from '#core/open-files/index.ts'
import { useVaultReturns, vaultFileEvents } from '#core/vault/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { isAtOrBelow, isLockedFilePath } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'

type Answer = IpcResult<{ data: KanbanBoardData }>

/** A deletion or move of a card, which the user can take back. */
interface Step {
  card: string
  undo: BoardChange
}

/** Returns null if another read or a change has begun meanwhile: the answer is too old then. */
async function readLatest(reads: RefObject<number>, path: string): Promise<Answer | null> {
  const turn = ++reads.current
  const answer = await kanbanController.getBoard(path)
  return turn === reads.current ? answer : null
}

/**
 * The board on show, also after its file was renamed. A change appears at once, and is applied to the file as it is by
 * then; once all changes are written, the page shows what the file holds, as it does when others have written it.
 */
export function useBoard(path: string) {
  const [file] = useState(() => followBoard(path))
  const [board, setBoard] = useState<KanbanBoardData | null>(null)
  const [state, setState] = useState<'loading' | 'shown' | 'missing' | 'damaged'>('loading')
  const [isSaving, setSaving] = useState(false)
  const changes = useRef({ running: 0, failed: false, isOutdated: false })
  const reads = useRef(0)
  /** What the file held when it could last be read. A change that could not be written goes back to it. */
  const stored = useRef<KanbanBoardData | null>(null)
  const held = useRef(new Set<string>())
  const steps = useRef<Step[]>([])
  const isDeleted = useRef(false)
  const returns = useVaultReturns()
  // A protected board disappears when it is locked.
  const unlockedRoots = appStore(({ unlockedProtectedRoots }) => unlockedProtectedRoots)

  const draw = () => setBoard((shown) => stored.current && withCardsHeld(stored.current, shown, held.current))

  function show({ success, data, error }: Answer) {
    if (changes.current.running) return
    if (success) stored.current = data
    draw()
    if (success) setState('shown')
    else setState(error === INVALID_BOARD ? 'damaged' : 'missing')
  }
  useEffect(() => {
    // Words of a locked board must not stay.
    if (isLockedFilePath(path)) stored.current = null
    void readLatest(reads, path).then((answer) => answer && show(answer))
  }, [path, unlockedRoots, returns])

  /** What can't be read just now, such as a file that a program writes anew, doesn't end what the user does. */
  async function showOthersChanges() {
    const answer = await readLatest(reads, file.path)
    if (answer && (answer.success || !stored.current)) show(answer)
  }
  const follow = useEffectEvent((changed: string) => {
    if (!isAtOrBelow(file.path, changed)) return
    if (changes.current.running) changes.current.isOutdated = true
    else void showOthersChanges()
  })
  useEffect(() => {
    // A program that moves the file or its folder deletes it here.
    const stops = [onNoteChanged, vaultFileEvents.onFileDeleted].map((on) => on((note) => follow(note.path)))
    return () => stops.forEach((stop) => stop())
  }, [])

  async function write<Result extends Answer>(work: Promise<Result>): Promise<Result> {
    const { current } = changes
    current.running++
    reads.current++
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
    const { failed, isOutdated } = current
    Object.assign(current, { failed: false, isOutdated: false })
    show(failed ? await kanbanController.getBoard(file.path) : result)
    if (isOutdated) void showOthersChanges()
    return result
  }

  async function change(edit: BoardChange): Promise<boolean> {
    // What was still being typed on a deleted board has nowhere to go.
    if (isDeleted.current) return true
    setBoard((shown) => shown && edit(shown))
    return (await write(kanbanController.saveBoard(file.path, edit))).success
  }

  /** The step can be taken back at once, unless it fails. */
  async function take(step: Step, writing: Promise<boolean>): Promise<boolean> {
    steps.current.push(step)
    const isWritten = await writing
    if (!isWritten) drop(step)
    return isWritten
  }
  const drop = (step: Step) => void (steps.current = steps.current.filter((other) => other !== step))
  function takeBack(step: Step) {
    if (!steps.current.includes(step)) return
    drop(step)
    void change(step.undo)
  }

  return {
    board,
    state,
    isSaving,
    forget: () => void (isDeleted.current = true),
    change,
    /** Leaves the card in its column until the returned function is called, whatever others do with it. */
    hold(id: string): () => void {
      held.current.add(id)
      return () => {
        held.current.delete(id)
        if (!changes.current.running) draw()
      }
    },
    addTask: async (text: string, column: number) =>
      isDeleted.current || (await write(kanbanController.addTask(file.path, text, column))).success,
    moveTask(id: string, column: number, edit: BoardChange) {
      const card = board?.tasks.find((task) => task.id === id)
      if (card) void take({ card: id, undo: moveCardBack(board!, card, column) }, change(edit))
    },
    async deleteTask(id: string) {
      const card = board?.tasks.find((task) => task.id === id)
      if (!card) return
      const place = cardsOfColumn(board!.tasks, card.column).indexOf(card)
      setBoard((shown) => shown && { ...shown, tasks: shown.tasks.filter((task) => task !== card) })
      const step = { card: id, undo: withCardBack(card, place) }
      const writing = write(kanbanController.deleteTask(file.path, id)).then(({ success }) => success)
      if (await take(step, writing))
        uiController.showToast('Card deleted', 'info', { label: 'Undo', onPress: () => takeBack(step) })
    },
    /** Takes back the last step that still counts, and returns its card. */
    undo(): string | undefined {
      const step = steps.current.findLast(({ undo }) => board && undo(board) !== board)
      if (step) takeBack(step)
      return step?.card
    },
  }
}
