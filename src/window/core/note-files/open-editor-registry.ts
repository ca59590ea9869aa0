import { isAtOrBelow, pathAfterMove } from '#shared/paths/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'

/** An editor that may hold text which the disk lacks. */
export interface OpenEditorEntry {
  /** The note it shows now. */
  path(): string | null
  /** Read-only, or writable again. */
  lock(locked: boolean): void
  /** Saves the pending text of every accepted path, also of notes it has left; fails when one cannot be saved. */
  flush(accepts: (path: string) => boolean): Promise<void>
  /** Follows a renamed note or folder. */
  rename(oldPath: string, newPath: string): void
  /** Stores what could not be saved outside of the vault, until the next start. */
  keepCopy?(): Promise<void>
}

/** A note, a folder with all in it, several of them, or a test; everything when left out. */
export type EditorFilter = string | readonly string[] | ((path: string) => boolean)

export const EDITOR_SAVE_REQUIRED = 'editor-save-required-before-sync'

function matcher(filter: EditorFilter | undefined): (path: string) => boolean {
  if (filter === undefined) return () => true
  if (typeof filter === 'function') return filter
  const roots = typeof filter === 'string' ? [filter] : filter
  return (path) => roots.some((root) => isAtOrBelow(path, root))
}

/**
 * Callers that rename, move, delete or replace files do it through here, so that the last text is on the disk before,
 * what is typed meanwhile waits, and no editor writes to the old place afterwards.
 */
export function createOpenEditorRegistry() {
  /** Whether each editor was told to be locked. */
  const editors = new Map<OpenEditorEntry, boolean>()
  const locks = new Set<{ concerns: (path: string) => boolean }>()
  const inTurn = createSerialQueue()

  const isLocked = (path: string) => [...locks].some(({ concerns }) => concerns(path))

  /** Brings every editor in line with the locks; an editor asks for it when its path has changed. */
  function refresh(): void {
    for (const [editor, told] of editors) {
      const path = editor.path()
      const locked = path !== null && isLocked(path)
      if (locked === told) continue
      editors.set(editor, locked)
      editor.lock(locked)
    }
  }

  /** Keeps the editors concerned read-only until the answered function is called. */
  function lock(filter?: EditorFilter): () => void {
    const held = { concerns: matcher(filter) }
    locks.add(held)
    refresh()
    return () => {
      if (locks.delete(held)) refresh()
    }
  }

  /** Fails with EDITOR_SAVE_REQUIRED when a text could not be saved, after all others had their chance. */
  async function flush(filter?: EditorFilter): Promise<void> {
    const accepts = matcher(filter)
    const outcomes = await Promise.allSettled([...editors.keys()].map(async (editor) => editor.flush(accepts)))
    const failed = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failed) throw new Error(EDITOR_SAVE_REQUIRED, { cause: failed.reason })
  }

  async function runLocked<Result>(operation: () => Promise<Result>, filter?: EditorFilter): Promise<Result> {
    const unlock = lock(filter)
    try {
      await flush(filter)
      return await operation()
    } finally {
      unlock()
    }
  }

  return {
    register(editor: OpenEditorEntry): () => void {
      editors.set(editor, false)
      refresh()
      return () => void editors.delete(editor)
    },
    openPaths: (): Set<string> =>
      new Set(Array.from(editors.keys(), ({ path }) => path()).filter((path) => path !== null)),
    isLocked,
    lock,
    flush,
    refresh,
    async keepCopies(): Promise<void> {
      await Promise.all(Array.from(editors.keys(), async (editor) => editor.keepCopy?.()))
    },
    /**
     * Runs what changes the files of the given paths, one such operation after the other; it must not start another.
     * It does not begin, and the call fails, when an editor concerned cannot save its text.
     */
    run: <Result>(operation: () => Promise<Result>, filter?: EditorFilter): Promise<Result> =>
      inTurn(() => runLocked(operation, filter)),
    rename(oldPath: string, newPath: string): void {
      // What was locked under its old name stays so until the operation has ended.
      for (const held of locks) {
        const { concerns } = held
        held.concerns = (path) =>
          concerns(path) || (isAtOrBelow(path, newPath) && concerns(pathAfterMove(path, newPath, oldPath)))
      }
      for (const editor of editors.keys()) editor.rename(oldPath, newPath)
      refresh()
    },
  }
}

export const openEditorRegistry = createOpenEditorRegistry()
