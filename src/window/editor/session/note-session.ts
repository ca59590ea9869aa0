import type { ChangeSet, Text } from '@codemirror/state'
import { getDocText } from '#editor/dialect/index.ts'
import { ChangedPart } from './changed-part.ts'
import { SaveEditorNoteService } from './save-editor-note-service.ts'
import { StoredText } from './stored-text.ts'
import type { TypedChange } from './unsaved-copies.ts'

/** `step`: a part of something larger. `registry`: whoever is about to change the file has asked for the last text. */
export type SaveTrigger = 'auto' | 'manual' | 'leave' | 'step' | 'registry'

export interface NoteSessionPorts {
  /** Null when there is nothing to read. */
  read(path: string): Promise<string | null>
  write(path: string, text: string): Promise<boolean>
  /** Milliseconds after the last key; 0 leaves saving to the user. */
  saveDelay(): number
  /** Keeps a copy of text that has waited for a while, in case that the page ends without a word. */
  keep(path: string, typedOn: string, change: TypedChange): Promise<void>
  forget(path: string): void
  onUnsaved(path: string, unsaved: boolean): void
  onSaving(path: string, saving: boolean): void
  onFailure(path: string, trigger: SaveTrigger): void
  onResult(trigger: SaveTrigger, outcome: 'saved' | 'failed'): void
}

/** An editor that shows the note. */
export interface NoteViewer {
  /** The text was changed in another editor. */
  follow(changes: ChangeSet): void
  /** The file has another text now. */
  replace(text: string): void
  lock(locked: boolean): void
}

const retryDelay = 10_000
/** Who pauses for a second is saved, and needs no copy. */
const copyDelay = 1500

/**
 * The text of one open note and its way to the disk. All editors of the note share it, and it outlives them as long as
 * something is unsaved. It exists only for a note that could be read, so that no text is ever saved over another.
 */
export class NoteSession {
  path: string
  readonly viewers = new Set<NoteViewer>()
  #ports: NoteSessionPorts
  #disk: StoredText
  /** What the editors hold, unless it is the text of the disk. */
  #doc: Text | null = null
  /** What edits have touched since the text of the disk was written, or is being written. */
  #changed = new ChangedPart()
  #changedSinceWrite = new ChangedPart()
  #edits = 0
  #savedEdits = 0
  #writing: Promise<boolean> | null = null
  #hasFailed = false
  #locked = false
  #timer: ReturnType<typeof setTimeout> | undefined
  #copyTimer: ReturnType<typeof setTimeout> | undefined

  /** Takes the text as it stands in the file. */
  constructor(path: string, stored: string, ports: NoteSessionPorts) {
    this.path = path
    this.#disk = new StoredText(stored)
    this.#ports = ports
  }

  get unsaved(): boolean {
    return this.#edits > this.#savedEdits
  }

  get text(): string {
    return this.#doc ? getDocText(this.#doc) : this.#disk.text
  }

  get locked(): boolean {
    return this.#locked
  }

  /** Called at every edit, so the text itself is only asked for when it is saved. */
  edited(doc: Text, changes: ChangeSet, by?: NoteViewer) {
    const wasSaved = !this.unsaved
    this.#doc = doc
    this.#changed.add(changes)
    this.#changedSinceWrite.add(changes)
    this.#edits++
    if (wasSaved) this.#ports.onUnsaved(this.path, true)
    this.#schedule()
    this.#scheduleCopy()
    for (const viewer of this.viewers) if (viewer !== by) viewer.follow(changes)
  }

  /** Saves all that has been typed up to now; false when that failed, and the text is then kept. */
  async save(trigger: SaveTrigger): Promise<boolean> {
    const wanted = this.#edits
    while (this.#savedEdits < wanted) {
      // The file is on its way elsewhere, and whoever moves it has saved this text before.
      if (this.#locked && trigger !== 'registry') return false
      this.#writing ??= this.#write(trigger).finally(() => (this.#writing = null))
      if (!(await this.#writing)) return false
    }
    return true
  }

  #write(trigger: SaveTrigger): Promise<boolean> {
    clearTimeout(this.#timer)
    const { path } = this
    const edits = this.#edits
    const stored = this.#disk.withText(this.text)
    this.#changedSinceWrite = new ChangedPart()
    this.#ports.onSaving(path, true)
    return SaveEditorNoteService.call({
      write: async () => {
        const saved = await this.#ports.write(path, stored)
        // A note that was renamed meanwhile lacks the text in its new place.
        if (saved && this.path === path) {
          this.#savedEdits = edits
          this.#disk = new StoredText(stored)
          this.#changed = this.#changedSinceWrite
          this.#changedSinceWrite = new ChangedPart()
          this.#forgetCopy(path)
        }
        return saved
      },
      isCurrent: () => this.path === path && this.#edits === edits,
      setHasChanges: (hasChanges) => this.#ports.onUnsaved(path, hasChanges),
      onFailure: () => {
        if (!this.#hasFailed || trigger !== 'auto') this.#ports.onFailure(path, trigger)
        this.#schedule(retryDelay)
        void this.keepCopy()
      },
      onResult: (outcome) => {
        this.#hasFailed = outcome === 'failed'
        this.#ports.onSaving(path, false)
        this.#ports.onResult(trigger, outcome)
      },
    })
  }

  /** The file was written, perhaps by ourselves. What the user has typed wins over it. */
  async fileChanged(): Promise<void> {
    const { path } = this
    const edits = this.#edits
    if (this.unsaved) return
    const stored = await this.#ports.read(path)
    // What was typed and even saved meanwhile is newer than what was read.
    if (stored === null || stored === this.#disk.stored || this.#edits !== edits || this.path !== path) return
    this.#disk = new StoredText(stored)
    this.#doc = null
    this.#changed = new ChangedPart()
    for (const viewer of this.viewers) viewer.replace(this.#disk.text)
  }

  /** While locked nobody types, and nothing is written that was not asked for by the registry. */
  lock(locked: boolean) {
    this.#locked = locked
    for (const viewer of this.viewers) viewer.lock(locked)
    if (!locked && this.unsaved) this.#schedule()
  }

  /** The file now lives elsewhere. */
  follow(newPath: string) {
    const oldPath = this.path
    this.path = newPath
    if (!this.unsaved) return
    this.#forgetCopy(oldPath)
    this.#ports.onUnsaved(oldPath, false)
    this.#ports.onUnsaved(newPath, true)
  }

  #schedule(delay = this.#ports.saveDelay()) {
    clearTimeout(this.#timer)
    if (delay) this.#timer = setTimeout(() => void this.save('auto'), delay)
  }

  /** So that the text is there again when it can't be saved before the page goes. */
  async keepCopy(): Promise<void> {
    clearTimeout(this.#copyTimer)
    this.#copyTimer = undefined
    if (!this.unsaved || !this.#doc) return
    const typedOn = this.#disk.text
    await this.#ports.keep(this.path, typedOn, this.#changed.changeFrom(typedOn.length, this.#doc))
  }

  #scheduleCopy() {
    this.#copyTimer ??= setTimeout(() => void this.keepCopy(), copyDelay)
  }

  #forgetCopy(path: string) {
    clearTimeout(this.#copyTimer)
    this.#copyTimer = undefined
    this.#ports.forget(path)
    if (this.unsaved) this.#scheduleCopy()
  }
}
