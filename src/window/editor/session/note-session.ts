import { ChangeSet, Text, type ChangeDesc } from '@codemirror/state'
import { getDocText } from '#editor/dialect/index.ts'
import {
  changesBetween,
  NOTE_MISSING,
  StoredText,
  type NoteText,
  type NoteWriteAnswer,
  type TextChange,
} from '#shared/notes/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { Anchor } from './anchor.ts'
import { joinsTyping } from './joins-typing.ts'
import { SaveEditorNoteService } from './save-editor-note-service.ts'

/** `step`: a part of something larger. `registry`: asked for by a caller that will change the file. */
export type SaveTrigger = 'auto' | 'manual' | 'leave' | 'step' | 'registry'

export interface NoteSessionPorts {
  /** Null when there is nothing to read, or nothing but the known version. */
  read(path: string, known: string): Promise<NoteText | null>
  write(path: string, text: string, given: { expected: string | null; keepsOther: boolean }): Promise<NoteWriteAnswer>
  /** Milliseconds after the last key; 0 leaves saving to the user. */
  saveDelay(): number
  /** Keeps a copy of text that has waited for a while, in case that the page ends without a word. */
  keep(path: string, typedOn: string, change: TextChange): Promise<boolean>
  forget(path: string): void
  onUnsaved(path: string, unsaved: boolean): void
  onSaving(path: string, saving: boolean): void
  onFailure(path: string, trigger: SaveTrigger, error: unknown): void
  onResult(trigger: SaveTrigger, outcome: 'saved' | 'failed'): void
  /** Another program had written a text that nobody has seen; it now lies in a copy. */
  onOtherKept(copy: string): void
  /** Nobody waits any more to write at a place that was held. */
  onReleased(): void
}

/** An editor that shows the note. */
export interface NoteViewer {
  /** The text was changed in another editor, or in the file. */
  follow(changes: ChangeSet): void
  lock(locked: boolean): void
}

const retryDelay = 10_000
/** Who pauses for a second is saved, and needs no copy. */
const copyDelay = 1500
/** Who never pauses is saved after so long. */
const longestUnsaved = 5000

/** Each refusal means that somebody else has written. */
const mostAttempts = 50

const textChanges = (changes: ChangeSet): TextChange[] => {
  const list: TextChange[] = []
  changes.iterChanges((from, to, _fromB, _toB, insert) => list.push({ from, to, insert: insert.toString() }))
  return list
}

/**
 * The text of one open note and its way to the disk. All editors of the note share it, and it outlives them as long as
 * something is unsaved. It exists only for a note that could be read, so that no text is ever saved over another.
 *
 * It knows the text that it last saw on the disk, and what was typed since. A save counts only while the file still
 * holds that text; otherwise what others wrote is merged, or kept as a copy, and the save is tried again.
 */
export class NoteSession {
  path: string
  readonly viewers = new Set<NoteViewer>()
  #anchors = new Set<Anchor>()
  #ports: NoteSessionPorts
  #disk: StoredText
  /** What Yorv has changed in the file since another program last wrote it: that program may not know of it yet. */
  #own: ChangeDesc
  /** The state of the file that holds this text; null once it is gone. */
  #version: string | null
  /** Another program has written what nobody here has seen; the save that replaces it leaves a copy. */
  #keepsOther = false
  #isUtf8: boolean
  #isWriteProtected: boolean
  /** What the editors hold, unless it is the text of the disk. */
  #doc: Text | null = null
  /** What turns the text of the disk into that of the editors. */
  #typed: ChangeSet
  /** The part of it that a save on its way does not hold. */
  #typedSinceWrite: ChangeSet | null = null
  #edits = 0
  #savedEdits = 0
  #writing: Promise<boolean> | null = null
  #hasFailed = false
  #locked = false
  #editsBeforeLock = 0
  /** Until the file has moved, or stays. */
  #moving = Promise.resolve()
  #moved = () => {}
  #timer: ReturnType<typeof setTimeout> | undefined
  /** When the first key was pressed that no save holds. */
  #unsavedSince: number | null = null
  #copyTimer: ReturnType<typeof setTimeout> | undefined
  #copyDue = 0

  /** Takes the note as it stands in the file. `own` comes from the last session, if the file is still as that left it. */
  constructor(
    path: string,
    { text, version, isUtf8, isWriteProtected = false }: NoteText,
    ports: NoteSessionPorts,
    own?: ChangeDesc,
  ) {
    this.path = path
    this.#disk = new StoredText(text)
    this.#version = version
    this.#isUtf8 = isUtf8
    this.#isWriteProtected = isWriteProtected
    this.#typed = ChangeSet.empty(this.#disk.text.length)
    this.#own = own ?? this.#typed.desc
    this.#ports = ports
  }

  /** For the next session of this note. It holds places and no words. */
  get ownChanges(): { version: string | null; own: ChangeDesc } {
    return { version: this.#version, own: this.#own }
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

  /** Text in another encoding can only be shown, and so can a file that the user may not write to. */
  get isWritable(): boolean {
    return this.#isUtf8 && !this.#isWriteProtected
  }

  get isWriteProtected(): boolean {
    return this.#isWriteProtected
  }

  /** Called at every edit, so the text itself is only asked for when it is saved. */
  edited(doc: Text, changes: ChangeSet, by?: NoteViewer) {
    const wasSaved = !this.unsaved
    this.#doc = doc
    this.#typed = this.#typed.compose(changes)
    this.#typedSinceWrite = this.#typedSinceWrite?.compose(changes) ?? null
    this.#edits++
    for (const anchor of this.#anchors) anchor.at = anchor.after(changes)
    if (wasSaved) this.#ports.onUnsaved(this.path, true)
    this.#schedule()
    this.#scheduleCopy()
    for (const viewer of this.viewers) if (viewer !== by) viewer.follow(changes)
  }

  /** An edit that comes from no editor. */
  change(change: TextChange) {
    const changes = ChangeSet.of(change, this.text.length)
    this.edited(changes.apply(this.#doc ?? Text.of(this.text.split('\n'))), changes)
  }

  /** Keeps a place until `release`; the session has to stay as long. */
  hold(at: number): Anchor {
    const anchor = new Anchor(this, at)
    this.#anchors.add(anchor)
    return anchor
  }

  release(anchor: Anchor) {
    if (this.#anchors.delete(anchor)) this.#ports.onReleased()
  }

  get isHeld(): boolean {
    return this.#anchors.size > 0
  }

  /** Whoever still holds a place has to do without it. */
  end() {
    for (const anchor of this.#anchors) anchor.session = null
    this.#anchors.clear()
  }

  /** Fails if the note was deleted, which a save would undo. */
  async assertFileExists(): Promise<void> {
    const { path } = this
    if ((await this.#ports.read(path, '')) === null && this.path === path)
      throw errorWithCode(NOTE_MISSING, 'The note was deleted.')
  }

  /** Saves all that has been typed up to now; false when that failed, and the text is then kept. */
  async save(trigger: SaveTrigger): Promise<boolean> {
    const wanted = this.#edits
    while (this.#savedEdits < wanted) {
      // The file is being moved, and the caller that moves it has saved this text before.
      if (this.#locked && trigger !== 'registry') return false
      // What was typed since would make a second file at the old place.
      if (this.#locked && this.#savedEdits >= this.#editsBeforeLock) await this.#moving
      this.#writing ??= this.#save(trigger).finally(() => (this.#writing = null))
      if (!(await this.#writing)) return false
    }
    return true
  }

  #save(trigger: SaveTrigger): Promise<boolean> {
    clearTimeout(this.#timer)
    this.#unsavedSince = null
    const { path } = this
    const edits = this.#edits
    this.#ports.onSaving(path, true)
    return SaveEditorNoteService.call({
      write: () => this.#write(),
      isCurrent: () => this.#edits === edits,
      setHasChanges: (hasChanges) => this.#ports.onUnsaved(this.path, hasChanges),
      onFailure: (error) => {
        if (!this.#hasFailed || trigger !== 'auto') this.#ports.onFailure(path, trigger, error)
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

  /** Tries until the file is the one that the text was typed on. */
  async #write(): Promise<boolean> {
    for (let attempt = 0; attempt < mostAttempts; attempt++) {
      const { path, text } = this
      const typed = this.#typed
      const edits = this.#edits
      const stored = this.#disk.withText(text, () => textChanges(typed))
      if (stored === this.#disk.stored && this.#version !== null && !this.#keepsOther) {
        // Typed and taken back. What others wrote meanwhile is still to be read.
        this.#savedEdits = edits
        this.#typed = ChangeSet.empty(text.length)
        this.#forgetCopy(path)
        void this.fileChanged()
        return true
      }
      this.#typedSinceWrite = ChangeSet.empty(typed.newLength)
      const answer = await this.#ports.write(path, stored, {
        expected: this.#version,
        keepsOther: this.#keepsOther,
      })
      if (answer.keptAs) this.#ports.onOtherKept(answer.keptAs)
      if ('version' in answer) {
        // A file that was renamed meanwhile has taken the text along.
        this.#savedEdits = edits
        this.#disk = new StoredText(stored)
        this.#own = this.#own.composeDesc(typed.desc)
        this.#version = answer.version
        this.#keepsOther = false
        this.#typed = this.#typedSinceWrite
        this.#typedSinceWrite = null
        this.#forgetCopy(this.path)
        return true
      }
      if (this.path === path) this.#meet(answer.current, stored)
    }
    throw new Error('The note kept changing.')
  }

  /** The file is not as it was. Typing wins over what another program has written. */
  #meet(current: NoteText | null, written: string) {
    if (current && this.#takesIn(current)) return this.#merge(current)
    this.#version = current?.version ?? null
    this.#keepsOther = current !== null && current.text !== this.#disk.stored && current.text !== written
  }

  /** The file was written, perhaps by ourselves. What the user has typed wins over other programs. */
  async fileChanged(version?: string): Promise<void> {
    await this.#writing
    const { path } = this
    const known = this.#version
    if (version === known) return
    const current = await this.#ports.read(path, known ?? '')
    // A save that is on its way meets the file by itself, and one that has ended was told of it.
    if (!current || this.#writing || this.#version !== known || this.path !== path) return
    if (this.#takesIn(current)) this.#merge(current)
  }

  /** What was typed and taken back again is nothing to guard from other programs. */
  #takesIn({ isOwn, isUtf8, isWriteProtected, text }: NoteText): boolean {
    const old = this.#disk.text
    if (isOwn || !this.unsaved || this.text === old) return true
    if (!isUtf8 || isWriteProtected) return false
    return joinsTyping(old, new StoredText(text).text, this.#typed, this.#own)
  }

  /** Takes in what others wrote; what is typed stays as it is, and unsaved. */
  #merge({ text, version, isOwn, isUtf8, isWriteProtected = false }: NoteText) {
    const old = this.#disk.text
    if (this.text === old) this.#typed = ChangeSet.empty(old.length)
    this.#disk = new StoredText(text)
    this.#version = version
    this.#keepsOther = false
    this.#typedSinceWrite = null
    if (this.#isUtf8 !== isUtf8 || this.#isWriteProtected !== isWriteProtected) {
      this.#isUtf8 = isUtf8
      this.#isWriteProtected = isWriteProtected
      this.lock(this.#locked)
    }
    const changes = changesBetween(old, this.#disk.text)
    this.#own = isOwn
      ? this.#own.composeDesc(ChangeSet.of(changes, old.length).desc)
      : ChangeSet.empty(this.#disk.text.length).desc
    // New lines in front of all others push down whoever writes in the first one. Elsewhere new lines come behind.
    const [first] = changes
    if (first?.to === 0) {
      this.#take(ChangeSet.of(first, old.length), true)
      changes.shift()
      for (const change of changes) {
        change.from += first.insert.length
        change.to += first.insert.length
      }
    }
    if (changes.length) this.#take(ChangeSet.of(changes, this.#typed.length), false)
  }

  #take(theirs: ChangeSet, areFirst: boolean) {
    const changes = theirs.map(this.#typed, areFirst)
    this.#typed = this.#typed.map(theirs, !areFirst)
    if (this.#doc) this.#doc = changes.apply(this.#doc)
    // Like whoever writes in the first line, a place there is pushed down.
    for (const anchor of this.#anchors) anchor.at = areFirst ? changes.mapPos(anchor.at, 1) : anchor.after(changes)
    for (const viewer of this.viewers) viewer.follow(changes)
  }

  /** While locked, nothing is written that was not asked for by the registry. What is typed meanwhile waits. */
  lock(locked: boolean) {
    if (locked && !this.#locked) {
      this.#editsBeforeLock = this.#edits
      this.#moving = new Promise((resolve) => (this.#moved = resolve))
    }
    this.#locked = locked
    if (!locked) this.#moved()
    for (const viewer of this.viewers) viewer.lock(locked)
    if (locked || !this.unsaved) return
    // Once its editors are gone, nobody is there to save it by hand.
    if (this.viewers.size) this.#schedule()
    else void this.save('auto')
  }

  /** The file now lives elsewhere. */
  follow(newPath: string) {
    const oldPath = this.path
    this.path = newPath
    this.#moved()
    if (!this.unsaved) return
    this.#forgetCopy(oldPath)
    this.#ports.onUnsaved(oldPath, false)
    this.#ports.onUnsaved(newPath, true)
  }

  #schedule(delay = this.#ports.saveDelay()) {
    clearTimeout(this.#timer)
    if (!delay) return
    this.#unsavedSince ??= performance.now()
    const left = this.#unsavedSince + Math.max(delay, longestUnsaved) - performance.now()
    this.#timer = setTimeout(() => void this.save('auto'), Math.min(delay, left))
  }

  /** So that the text is there again when it can't be saved before the page goes. */
  async keepCopy(): Promise<boolean> {
    clearTimeout(this.#copyTimer)
    this.#copyTimer = undefined
    if (!this.unsaved || !this.#doc) return true
    const changes = textChanges(this.#typed)
    const [from, to] = [changes[0]?.from ?? 0, changes.at(-1)?.to ?? 0]
    const behind = this.#typed.length - to
    return this.#ports.keep(this.path, this.#disk.text, {
      from,
      to,
      insert: this.#doc.sliceString(from, this.#doc.length - behind),
    })
  }

  #scheduleCopy() {
    if (!this.#copyTimer) {
      this.#copyTimer = setTimeout(() => void this.keepCopy(), copyDelay)
      this.#copyDue = performance.now() + 2 * copyDelay
    } else if (performance.now() > this.#copyDue) {
      // The browser takes keys before timers: on a slow machine none is run while somebody types fast.
      void this.keepCopy()
    }
  }

  #forgetCopy(path: string) {
    clearTimeout(this.#copyTimer)
    this.#copyTimer = undefined
    this.#ports.forget(path)
    if (this.unsaved) this.#scheduleCopy()
  }
}
