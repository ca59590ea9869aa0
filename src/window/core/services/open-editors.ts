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

  register(path: string, editor: OpenEditor) {
    this.#editors.set(path, editor)
  }

  remove(path: string, editor: OpenEditor) {
    if (this.#editors.get(path) === editor) this.#editors.delete(path)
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
      this.#editors.delete(path)
    }
  }

  #under(folder?: string): [string, OpenEditor][] {
    return [...this.#editors].filter(([path]) => folder === undefined || path === folder || path.startsWith(`${folder}/`))
  }
}

export const openEditors = new OpenEditors()
