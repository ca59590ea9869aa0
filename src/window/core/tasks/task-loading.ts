import { createSerialQueue } from '#shared/serial-queue.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { TaskPart } from '#shared/tasks'
import { readTaskPart, readTasks, type Reading } from './task-reader.ts'
import { taskRepository } from './task-repository.ts'
import type { TasksStore } from './tasks-store.ts'

const MANY_TASKS = 20_000
const ALL = 'all'

interface TaskLoadingOptions {
  db: RuntimeDatabase
  store: TasksStore
  /** Awaited before each reading. */
  prepare(): Promise<void>
}

const nothing = () => ({
  /** The number of the last change that the lists hold. */
  turn: null as number | null,
  /** The parts of the vault's tasks that are in the lists or on their way there. All tasks are one of them. */
  parts: new Map<string, Promise<void>>(),
  /** How many parts are on their way while the lists show that they are loading. */
  awaited: 0,
  /** A screen has asked for tasks. */
  isShown: false,
  inTurn: createSerialQueue(),
})

/** Fills the lists with the tasks that screens ask for, and keeps them up to date. */
export function createTaskLoading({ db, store, prepare }: TaskLoadingOptions) {
  let loaded = nothing()

  /** Each reading begins where the one before has ended. */
  async function read(reading: (turn: number | null) => Promise<Reading>, isAwaited: boolean): Promise<void> {
    const vault = loaded
    if (isAwaited) {
      vault.awaited++
      store.getState().setLoading(true)
    }
    await prepare()
    await vault.inTurn(async () => {
      let update: Reading['update'] = (tasks) => tasks
      try {
        const result = await reading(vault.turn)
        vault.turn = result.turn
        if (result.isWhole) vault.parts.set(ALL, Promise.resolve())
        update = result.update
      } finally {
        if (isAwaited) vault.awaited--
        if (vault === loaded) store.getState().readTasks(update, vault.awaited > 0)
      }
    })
  }

  const showFailure = (error: unknown) => console.error('[tasksController] loadAll failed:', error)

  /** Reads a part once; after a failure, the next screen that asks for it tries again. */
  function load(key: string, reading: (turn: number | null) => Promise<Reading>, isAwaited: boolean): Promise<void> {
    const { parts } = loaded
    const known = parts.get(ALL) ?? parts.get(key)
    if (known) return known
    const loading = read(reading, isAwaited).catch((error) => {
      parts.delete(key)
      showFailure(error)
    })
    parts.set(key, loading)
    return loading
  }

  const loadWhole = () => load(ALL, () => readTasks(db, null), true)
  const readChanges = () => read((turn) => readTasks(db, turn), false).catch(showFailure)
  const bringWhole = () => (loaded.parts.has(ALL) ? readChanges() : loadWhole())

  return {
    /** Reads all tasks, or what has changed since they were read. */
    loadAll(): Promise<void> {
      loaded.isShown = true
      return bringWhole()
    },
    /** For screens that show all tasks. */
    loadOnce(): Promise<void> {
      loaded.isShown = true
      return loadWhole()
    },
    /** For screens that show only some tasks. Others may be in the lists, too. */
    loadPart(part: TaskPart): Promise<void> {
      loaded.isShown = true
      const isAwaited = loaded.turn === null || part.isLong === true
      return load(JSON.stringify(part), (turn) => readTaskPart(db, turn, part), isAwaited)
    },
    /** After changes. Very many tasks slow the whole window down, so they wait for the first screen that shows them. */
    async keepUp(): Promise<void> {
      // The vault had few tasks at the first reading, for instance because it was still being indexed.
      if (!loaded.isShown && store.getState().tasks.size > MANY_TASKS) {
        loaded = nothing()
        store.setState({ tasks: new Map(), isLoadingTasks: false })
      }
      if (loaded.parts.has(ALL) || !(await taskRepository.hasMoreThan(db, MANY_TASKS))) await bringWhole()
      else if (loaded.turn !== null) await readChanges()
      else await prepare()
    },
    /** For another vault: a reading that is still running must not fill the lists again. */
    reset(): void {
      loaded = nothing()
      store.getState().reset()
    },
  }
}
