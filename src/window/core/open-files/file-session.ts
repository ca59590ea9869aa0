import type { NoteText, NoteWriteAnswer } from '#shared/notes/index.ts'

export interface FileSessionPorts {
  /** Returns null if the file is gone, or if it still has the known version. */
  read(path: string, known?: string): Promise<NoteText | null>
  write(path: string, text: string, given: { expected: string | null; keepsOther: boolean }): Promise<NoteWriteAnswer>
  /** Stores unsaved changes until the next start. */
  keep(path: string, copy: string): Promise<boolean>
  forget(path: string): Promise<void>
  findCopy(path: string): Promise<string | null>
  onUnsaved(path: string, unsaved: boolean): void
  onFailure(error: unknown): void
  /** Called after a text of another program, which could not be merged, was saved as a copy. */
  onOtherKept(copy: string): void
}

/** The user's changes to a file. */
export interface Change<Content> {
  content: Content
  /** Whether only the view was moved. For that, a deleted file is not created again. */
  isViewOnly?: boolean
  /** Called once the file holds the change. */
  saved(): void
}

export interface StoredFile<Content> {
  text: string
  content: Content
  version: string
}

/** What starts a save. `registry` means that a caller is about to change the file. */
type SaveTrigger = 'timer' | 'user' | 'registry'

/** The longest time without a save, for users who never pause. */
const LONGEST_UNSAVED_MS = 5000
const RETRY_DELAY_MS = 10_000
/** An attempt fails only if another window or program has written meanwhile. */
const MOST_ATTEMPTS = 50

/**
 * An open file that is no text, such as a drawing, and its way to the disk, as `NoteSession` is for notes. It lives on
 * without an editor until all changes are saved. A save succeeds only if the file is unchanged since it was last read.
 * Otherwise the other text is merged or kept as a copy, and the save is tried again. A file that could not be read is
 * never written.
 */
export abstract class FileSession<Content extends object> {
  path: string
  /** Resolves to false for a missing or damaged file, and rejects if reading fails. */
  readonly loaded: Promise<boolean>
  protected abstract readonly saveDelay: number
  protected abstract readonly failureLog: string
  protected hasFailed = false
  #ports: FileSessionPorts
  /** The file as it was last read, or null before that. */
  #file: StoredFile<Content> | null = null
  #edits = 0
  #savedEdits = 0
  #isUnsavedTold = false
  #locked = false
  #editsBeforeLock = 0
  /** Resolves when the file has its new place, or keeps the old one. */
  #moving = Promise.resolve()
  #moved = () => {}
  /** The path under which a copy of the unsaved changes is kept. */
  #copyPath: string | null = null
  #saving: Promise<boolean> | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #unsavedSince: number | null = null

  constructor(path: string, ports: FileSessionPorts) {
    this.path = path
    this.#ports = ports
    this.loaded = this.#load()
  }

  /** Returns null for a damaged file. */
  protected abstract parse(text: string): Content | null | Promise<Content | null>
  protected abstract build(content: Content, stored: StoredFile<Content>): string | Promise<string>
  /** Returns null if the user has changed nothing. */
  protected abstract changes(stored: Content): Change<Content> | null
  /**
   * Takes over the file's current content and keeps unsaved changes. `stored` is the file's previous content, if there
   * was any.
   */
  protected abstract merge(theirs: Content, stored?: Content): void
  /** Whether unsaved changes can be merged with what another program has written. */
  protected abstract canMergeForeign(theirs: Content, stored: Content): boolean
  /** Applies changes to `before` again that could not be saved before the program ended. */
  protected abstract resume(before: Content, drawn: Content): void
  /** Called after every change, save and failed save. */
  protected stateChanged?(): void

  /** Whether there are changes that the file can take but doesn't contain yet. */
  get unsaved(): boolean {
    return this.#file !== null && this.#edits > this.#savedEdits
  }

  async #load(): Promise<boolean> {
    const current = await this.#ports.read(this.path)
    const content = current && (await this.#mergeable(current))
    if (!content) return false
    this.#take(current, content)
    await this.#resume()
    return true
  }

  async #resume(): Promise<void> {
    try {
      const copy = await this.#ports.findCopy(this.path)
      if (!copy) return
      const { before, drawn } = JSON.parse(copy) as Record<'before' | 'drawn', Content>
      this.#copyPath = this.path
      this.resume(before, drawn)
      this.edited()
    } catch (error) {
      console.warn(this.failureLog, error)
    }
  }

  /** Subclasses call this after each change by the user. */
  protected edited(): void {
    this.#edits++
    this.#tellState()
    if (this.unsaved) this.#schedule()
  }

  #tellState(): void {
    if (this.unsaved !== this.#isUnsavedTold) {
      this.#isUnsavedTold = this.unsaved
      this.#ports.onUnsaved(this.path, this.unsaved)
    }
    this.stateChanged?.()
  }

  #schedule(delay = this.saveDelay): void {
    clearTimeout(this.#timer)
    this.#unsavedSince ??= performance.now()
    const left = this.#unsavedSince + Math.max(delay, LONGEST_UNSAVED_MS) - performance.now()
    this.#timer = setTimeout(() => void this.save('timer'), Math.min(delay, left))
  }

  /** Saves all changes made so far. Returns false if that failed; the changes are then kept. */
  async save(trigger: SaveTrigger = 'user'): Promise<boolean> {
    const wanted = this.#edits
    while (this.#file && this.#savedEdits < wanted) {
      // The file is being moved, and the code that moves it has already saved these changes.
      if (this.#locked && trigger !== 'registry') return false
      // Saving what was changed since then would create a second file at the old place.
      if (this.#locked && this.#savedEdits >= this.#editsBeforeLock) await this.#moving
      this.#saving ??= this.#save(trigger).finally(() => (this.#saving = null))
      if (!(await this.#saving)) return false
    }
    return true
  }

  async #save(trigger: SaveTrigger): Promise<boolean> {
    clearTimeout(this.#timer)
    this.#unsavedSince = null
    try {
      this.#savedEdits = await this.#write()
      this.hasFailed = false
      if (!this.unsaved) this.#forgetCopy()
      return true
    } catch (error) {
      console.error(this.failureLog, error)
      if (!this.hasFailed || trigger === 'user') this.#ports.onFailure(error)
      this.hasFailed = true
      this.#schedule(RETRY_DELAY_MS)
      void this.keepCopy()
      return false
    } finally {
      this.#tellState()
    }
  }

  /**
   * Writes until the file was unchanged since it was last read. Returns the number of edits that the file contains now.
   */
  async #write(): Promise<number> {
    /** A text in the file that can't be merged, or null if the file is gone. A failed save forgets it. */
    let other: NoteText | null | undefined
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const { path } = this
      const file = this.#file!
      const edits = this.#edits
      const change = this.changes(file.content)
      if (!change) {
        // The user has undone the changes. Changes by others had to wait for that.
        void this.fileChanged()
        return edits
      }
      const text = await this.build(change.content, file)
      const expected = other === undefined ? file.version : (other?.version ?? null)
      const answer = await this.#ports.write(path, text, { expected, keepsOther: Boolean(other) })
      if (answer.keptAs) this.#ports.onOtherKept(answer.keptAs)
      if ('version' in answer) {
        this.#file = { text, content: change.content, version: answer.version }
        change.saved()
        return edits
      }
      const { current } = answer
      const isMoved = this.path !== path
      if (!current && !isMoved && change.isViewOnly) return edits
      const theirs = current && !isMoved && (await this.#mergeable(current))
      if (theirs) this.#take(current, theirs)
      other = theirs || isMoved ? undefined : current
    }
    throw new Error('The file kept changing.')
  }

  /** Returns null for a damaged file, and for changes by another program that only a copy can save. */
  async #mergeable(current: NoteText): Promise<Content | null> {
    const theirs = current.isUtf8 ? await this.parse(current.text) : null
    if (!theirs || !this.#file || !this.unsaved || current.isOwn) return theirs
    return this.canMergeForeign(theirs, this.#file.content) ? theirs : null
  }

  #take({ text, version }: NoteText, content: Content): void {
    this.merge(content, this.#file?.content)
    this.#file = { text, content, version }
    this.#tellState()
  }

  /** Called after the file was written, perhaps by this session itself. */
  async fileChanged(version?: string): Promise<void> {
    await this.loaded.catch(() => false)
    await this.#saving
    const { path } = this
    const known = this.#file?.version
    if (version && version === known) return
    const current = await this.#ports.read(path, known)
    const theirs = current && (await this.#mergeable(current))
    // A running save will find the new file itself. A damaged file is left alone until the next save.
    if (!theirs || this.#saving || this.#file?.version !== known || this.path !== path) return
    this.#take(current, theirs)
    if (this.unsaved) this.#schedule()
  }

  /** While locked, only the registry may ask for a save. */
  lock(locked: boolean): void {
    if (locked && !this.#locked) {
      this.#editsBeforeLock = this.#edits
      this.#moving = new Promise((resolve) => (this.#moved = resolve))
    }
    this.#locked = locked
    if (!locked) this.#moved()
    if (!locked && this.unsaved) this.#schedule()
  }

  /** Called after the file has been moved. */
  follow(newPath: string): void {
    const oldPath = this.path
    this.path = newPath
    this.#moved()
    if (!this.unsaved) return
    this.#ports.onUnsaved(oldPath, false)
    this.#ports.onUnsaved(newPath, true)
    if (this.#copyPath) void this.keepCopy()
  }

  /** Stores a copy of unsaved changes, so that they come back if the program ends before they are saved. */
  async keepCopy(): Promise<boolean> {
    const before = this.unsaved && this.#file?.content
    const change = before && this.changes(before)
    if (!change) return true
    if (this.#copyPath !== this.path) this.#forgetCopy()
    this.#copyPath = this.path
    return this.#ports.keep(this.path, JSON.stringify({ before, drawn: change.content }))
  }

  #forgetCopy(): void {
    if (this.#copyPath) void this.#ports.forget(this.#copyPath)
    this.#copyPath = null
  }
}
