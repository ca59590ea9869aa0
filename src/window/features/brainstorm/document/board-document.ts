import { brainstormBoardFile, isSame, mergeBoards, type BrainstormBoard } from '#core/brainstorm/index.ts'
import type { NoteText, NoteWriteAnswer } from '#shared/notes/index.ts'

export interface BoardDocumentPorts {
  getVaultPath(): string | null
  /** Null if the file is gone, or still has the known version. */
  read(path: string, known?: string): Promise<NoteText | null>
  write(path: string, text: string, given: { expected: string | null; keepsOther: boolean }): Promise<NoteWriteAnswer>
  /** Keeps what could not be saved until the next start. */
  keep(path: string, copy: string): Promise<void>
  forget(path: string): Promise<void>
  findCopy(path: string): Promise<string | null>
  onUnsaved(path: string, unsaved: boolean): void
  onSaved(board: BrainstormBoard): void
  onFailure(error: unknown): void
  /** Another program had left something unreadable in the file; it is now in a copy. */
  onOtherKept(copy: string): void
}

export type BoardSaveState = 'saved' | 'saving' | 'error'

const BOARD_SAVE_DEBOUNCE_MS = 700
/** For those who never pause. */
const LONGEST_UNSAVED_MS = 5000
const RETRY_DELAY_MS = 10_000
/** Each refusal means that somebody else has written. */
const MOST_ATTEMPTS = 50

const MISSING = 'Board could not be read.'

/**
 * One open board, shared by all its editors, and its way to the disk, as `NoteSession` is for notes. What others write
 * into the file is merged card by card. A file that is gone is not written again, nor one that holds no board.
 */
export class BoardDocument {
  path: string
  /** Resolves when the file has been read, successfully or not. Before, nothing can be changed. */
  readonly ready: Promise<void>
  /** Never changed in place. */
  board = brainstormBoardFile.createEmpty()
  /** Why the file can't be shown. Its board is empty, and what is put there is not saved. */
  readError: string | null = null
  #ports: BoardDocumentPorts
  /** What the file holds. */
  #stored = this.board
  #isReady = false
  #version: string | null = null
  #edits = 0
  #savedEdits = 0
  #hasFailed = false
  #isGone = false
  #locked = false
  #hasCopy = false
  #saving: Promise<boolean> | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #unsavedSince = 0
  #listeners = new Set<() => void>()

  constructor(path: string, ports: BoardDocumentPorts) {
    this.path = path
    this.#ports = ports
    this.ready = this.#load()
  }

  /** For `useSyncExternalStore`: called after each change of the board and of the save state. */
  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #tell(): void {
    for (const listener of this.#listeners) listener()
  }

  /** Changes that the file can take but does not hold yet. */
  get unsaved(): boolean {
    return this.#edits > this.#savedEdits && !this.readError && !this.#isGone
  }

  get saveState(): BoardSaveState {
    if (this.#hasFailed || this.#isGone) return 'error'
    return this.unsaved ? 'saving' : 'saved'
  }

  async #load(): Promise<void> {
    let stored: NoteText | null = null
    let failure = MISSING
    try {
      stored = await this.#ports.read(this.path)
    } catch (error) {
      failure = error instanceof Error ? error.message : MISSING
    }
    if (stored) this.#show(stored)
    else this.readError = failure
    this.#isReady = true
    if (!this.readError) await this.#resume()
    this.#tell()
  }

  #parse = ({ text, isUtf8 }: NoteText) =>
    isUtf8
      ? brainstormBoardFile.parse(text, this.#ports.getVaultPath())
      : { board: this.#stored, recoverable: true, error: MISSING }

  #show(text: NoteText): void {
    const { board, recoverable, error = MISSING } = this.#parse(text)
    this.#version = text.version
    this.#stored = board
    this.board = board
    this.readError = recoverable ? error : null
  }

  /** Goes on with what could not be saved before the program ended. */
  async #resume(): Promise<void> {
    try {
      const copy = await this.#ports.findCopy(this.path)
      if (!copy) return
      const { before, drawn } = JSON.parse(copy) as Record<'before' | 'drawn', BrainstormBoard>
      this.#hasCopy = true
      this.update((board) => mergeBoards(before, drawn, board))
    } catch (error) {
      console.warn('[Brainstorm] copy of unsaved board failed:', error)
    }
  }

  /**
   * Changes the board; the same board means no change. The viewport is also kept here, but each editor has its own
   * while it is open.
   */
  update(change: (board: BrainstormBoard) => BrainstormBoard): void {
    if (!this.#isReady) return
    const changed = change(this.board)
    if (changed === this.board) return
    const wasSaved = !this.unsaved
    this.board = changed
    this.#edits++
    if (wasSaved && this.unsaved) this.#ports.onUnsaved(this.path, true)
    if (!this.readError) this.#schedule()
    this.#tell()
  }

  #schedule(delay = BOARD_SAVE_DEBOUNCE_MS): void {
    clearTimeout(this.#timer)
    this.#unsavedSince ||= Date.now()
    const left = this.#unsavedSince + Math.max(delay, LONGEST_UNSAVED_MS) - Date.now()
    this.#timer = setTimeout(() => void this.save(), Math.min(delay, left))
  }

  /** Saves all changes up to now; false if that failed. */
  async save(isAskedByRegistry = false): Promise<boolean> {
    const wanted = this.#edits
    while (this.#savedEdits < wanted && !this.readError) {
      // The file is being moved, and whoever moves it has saved this board before.
      if (this.#locked && !isAskedByRegistry) return false
      this.#saving ??= this.#save().finally(() => (this.#saving = null))
      if (!(await this.#saving)) return false
      if (this.#isGone) break
    }
    return true
  }

  async #save(): Promise<boolean> {
    clearTimeout(this.#timer)
    this.#unsavedSince = 0
    const wasUnsaved = this.unsaved
    try {
      this.#savedEdits = await this.#write()
      this.#hasFailed = false
      if (this.unsaved) return true
      if (wasUnsaved) this.#ports.onUnsaved(this.path, false)
      this.#forgetCopy()
      return true
    } catch (error) {
      console.error('[Brainstorm] Error writing board:', error)
      if (!this.#hasFailed) this.#ports.onFailure(error)
      this.#hasFailed = true
      this.#schedule(RETRY_DELAY_MS)
      void this.keepCopy()
      return false
    } finally {
      this.#tell()
    }
  }

  /** Tries until the file is the one that was changed. Returns how many edits it holds now. */
  async #write(): Promise<number> {
    let keepsOther = false
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const edits = this.#edits
      const { board } = this
      if (isSame(board, this.#stored) && !keepsOther) return edits
      const text = brainstormBoardFile.serialize(board, this.#ports.getVaultPath())
      const answer = await this.#ports.write(this.path, text, { expected: this.#version, keepsOther })
      if ('version' in answer) {
        this.#isGone = false
        this.#stored = board
        this.#version = answer.version
        if (answer.keptAs) this.#ports.onOtherKept(answer.keptAs)
        this.#ports.onSaved(board)
        return edits
      }
      this.#isGone = !answer.current
      if (!answer.current) return this.#savedEdits
      keepsOther = !this.#take(answer.current)
    }
    throw new Error('The board kept changing.')
  }

  /** Merges what others have written. False for a file that holds no board. */
  #take(text: NoteText): boolean {
    const { board: theirs, recoverable } = this.#parse(text)
    this.#isGone = false
    this.#version = text.version
    if (recoverable) return false
    this.board = mergeBoards(this.#stored, this.board, theirs)
    this.#stored = theirs
    this.readError = null
    this.#tell()
    return true
  }

  /** The file was written, perhaps by ourselves. */
  async fileChanged(version?: string): Promise<void> {
    await this.#saving
    const known = this.#version
    if (!this.#isReady || version === known) return
    const current = await this.#ports.read(this.path, known ?? undefined)
    // A save that is on its way meets the file by itself.
    if (!current || this.#saving || this.#version !== known) return
    const hadEdits = this.#edits > this.#savedEdits
    if (this.#parse(current).recoverable) return
    this.#take(current)
    if (hadEdits) this.#schedule()
  }

  /** While locked, only the registry may ask for a save. */
  lock(locked: boolean): void {
    this.#locked = locked
    if (!locked && this.unsaved) this.#schedule()
  }

  /** The file has been moved. */
  follow(newPath: string): void {
    const oldPath = this.path
    this.path = newPath
    if (this.unsaved) {
      this.#ports.onUnsaved(oldPath, false)
      this.#ports.onUnsaved(newPath, true)
    }
    if (this.#hasCopy) void this.#ports.forget(oldPath)
    this.#isGone = false
  }

  async keepCopy(): Promise<void> {
    if (!this.unsaved) return
    this.#hasCopy = true
    await this.#ports.keep(this.path, JSON.stringify({ before: this.#stored, drawn: this.board }))
  }

  #forgetCopy(): void {
    if (this.#hasCopy) void this.#ports.forget(this.path)
    this.#hasCopy = false
  }
}
