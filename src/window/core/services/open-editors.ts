import { isAtOrBelow } from '../models/note-paths.ts'
import { EDITOR_SAVE_REQUIRED, openEditorRegistry, type OpenEditorEntry } from './open-editor-registry.ts'

/** An editor that may hold text which the disk lacks. */
export interface OpenEditor {
  /** Saves what is pending; false when that failed, and the text is then kept. */
  flush(): Promise<boolean>
  /** While held, nothing is written: the file is on its way elsewhere. */
  hold(held: boolean): void
  /** The file now lives elsewhere. */
  follow(newPath: string): void
  /** The file is gone on purpose: nothing may write it again. */
  discard(): void
}

/**
 * Whoever renames, deletes or leaves a note asks the open editors first,
 * so that the last text is on the disk before, and never written to an old path after.
 */
export class OpenEditors {
  #editors = new Map<string, OpenEditor>()
  #removers = new Map<OpenEditor, () => void>()

  register(path: string, editor: OpenEditor) {
    this.#editors.set(path, editor)
    this.#removers.get(editor)?.()
    this.#removers.set(editor, openEditorRegistry.register(this.#asEntry(editor)))
  }

  remove(path: string, editor: OpenEditor) {
    if (this.#editors.get(path) === editor) this.#editors.delete(path)
    this.#removers.get(editor)?.()
    this.#removers.delete(editor)
  }

  /** Lets these editors take part in what the registry runs. */
  #asEntry(editor: OpenEditor): OpenEditorEntry {
    const path = () => [...this.#editors].find(([, known]) => known === editor)?.[0] ?? null
    let held = false
    return {
      path,
      lock: (locked) => editor.hold((held = locked)),
      flush: async (accepts) => {
        const note = path()
        if (note === null || !accepts(note)) return
        // A held editor refuses to save.
        if (held) editor.hold(false)
        const saved = await editor.flush()
        if (held) editor.hold(true)
        if (!saved) throw new Error(EDITOR_SAVE_REQUIRED)
      },
      rename: (oldPath, newPath) => {
        const note = path()
        if (note === null || !isAtOrBelow(note, oldPath)) return
        const moved = newPath + note.slice(oldPath.length)
        this.#editors.delete(note)
        this.#editors.set(moved, editor)
        editor.follow(moved)
      },
    }
  }

  /** Answers the paths whose text could not be saved. */
  async flush(under?: string): Promise<string[]> {
    const failed = await Promise.all(this.#under(under).map(async ([path, editor]) => ((await editor.flush()) ? [] : [path])))
    return failed.flat()
  }

  /** Runs what moves or removes files, so that no save falls between and brings the old file back. */
  async whileHeld<Result>(under: string, operation: () => Promise<Result>): Promise<Result> {
    const held = this.#under(under)
    for (const [, editor] of held) editor.hold(true)
    try {
      return await operation()
    } finally {
      for (const [, editor] of held) editor.hold(false)
    }
  }

  rename(oldPath: string, newPath: string) {
    for (const [path, editor] of this.#under(oldPath)) {
      const moved = newPath + path.slice(oldPath.length)
      this.#editors.delete(path)
      this.#editors.set(moved, editor)
      editor.follow(moved)
    }
  }

  discard(under: string) {
    for (const [path, editor] of this.#under(under)) {
      editor.discard()
      this.remove(path, editor)
    }
  }

  #under(folder?: string): [string, OpenEditor][] {
    return [...this.#editors].filter(([path]) => folder === undefined || path === folder || path.startsWith(`${folder}/`))
  }
}

export const openEditors = new OpenEditors()
