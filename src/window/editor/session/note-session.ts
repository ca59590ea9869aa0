import { ChangeSet, Text, type ChangeDesc } from '@codemirror/state'
import { getDocText } from '#editor/dialect/index.ts'
import { changesBetween, NOTE_MISSING, StoredText, type NoteText, type TextChange } from '#shared/notes/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { Anchor } from './anchor.ts'
import { DelayedCopy } from './delayed-copy.ts'
import { joinsTyping } from './joins-typing.ts'
import type { NoteSessionPorts, NoteViewer, SaveTrigger } from './note-session-ports.ts'
import { SaveEditorNoteService } from './save-editor-note-service.ts'

const retryDelay = 10_000
/** Text is saved after this time even if the user never stops typing. */
const longestUnsaved = 5000

/** Each failed attempt means that another program has changed the file meanwhile. */
const mostAttempts = 50

const textChanges = (changes: ChangeSet): TextChange[] => {
  const list: TextChange[] = []
  changes.iterChanges((from, to, _fromB, _toB, insert) => list.push({ from, to, insert: insert.toString() }))
  return list
}

/**
 * Holds the text of one open note and saves it. All editors of the note share the session, and it outlives them while
 * something is unsaved. Only a note that could be read gets a session, so that no unread text is ever overwritten.
 *
 * The session knows the text that it last saw on the disk, and what was typed since. A save succeeds only if the file
 * still holds that text. Otherwise the new text is merged or kept as a copy, and the session tries again.
 */
export class NoteSession {
  path: string
  readonly viewers = new Set<NoteViewer>()
  #anchors = new Set<Anchor>()
  #ports: NoteSessionPorts
  #disk: StoredText
  /** What Yorv has changed in the file since another program last wrote it: that program may not know of it yet. */
  #own: ChangeDesc
  /** The version of the file that holds this text; null once the file is gone. */
  #version: string | null
  /** Another program has written a text that was not merged. The next save replaces it and keeps a copy. */
  #keepsOther = false
  #isUtf8: boolean
  #isWriteProtected: boolean
  /** The text in the editors; null while it is the one on the disk. */
  #doc: Text | null = null
  /** The changes that turn the text on the disk into the text in the editors. */
  #typed: ChangeSet
  /** The changes that were typed after the current save began. */
  #typedSinceWrite: ChangeSet | null = null
  #edits = 0
  #savedEdits = 0
  #writing: Promise<boolean> | null = null
  #hasFailed = false
  #locked = false
  #editsBeforeLock = 0
  /** Resolves when the file has its new place, or keeps the old one. */
  #moving = Promise.resolve()
  #moved = () => {}
  #timer: ReturnType<typeof setTimeout> | undefined
  /** The time of the first key that was not saved yet. */
  #unsavedSince: number | null = null
  #copy = new DelayedCopy(() => void this.keepCopy())

  /** `own` comes from the note's previous session, if the file is still as that session left it. */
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

  /** For the next session of this note. They contain places, but no words. */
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

  /** False for text in another encoding and for files that the user has no permission to write. */
  get isWritable(): boolean {
    return this.#isUtf8 && !this.#isWriteProtected
  }

  get isWriteProtected(): boolean {
    return this.#isWriteProtected
  }

  /** Called for every key. So it does not build the whole text, which only a save needs. */
  edited(doc: Text, changes: ChangeSet, by?: NoteViewer) {
    const wasSaved = !this.unsaved
    this.#doc = doc
    this.#typed = this.#typed.compose(changes)
    this.#typedSinceWrite = this.#typedSinceWrite?.compose(changes) ?? null
    this.#edits++
    for (const anchor of this.#anchors) anchor.at = anchor.after(changes)
    if (wasSaved) this.#ports.onUnsaved(this.path, true)
    this.#schedule()
    this.#copy.schedule()
    for (const viewer of this.viewers) if (viewer !== by) viewer.follow(changes, by !== undefined)
  }

  /** Edits the text without an editor. */
  change(change: TextChange) {
    const changes = ChangeSet.of(change, this.text.length)
    this.edited(changes.apply(this.#doc ?? Text.of(this.text.split('\n'))), changes)
  }

  /** Returns an anchor at this place. The session stays open until the anchor is released. */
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

  /** Cuts off the anchors that are still held. */
  end() {
    for (const anchor of this.#anchors) anchor.session = null
    this.#anchors.clear()
  }

  /** Throws if the file was deleted. A save would bring it back. */
  async assertFileExists(): Promise<void> {
    const { path } = this
    if ((await this.#ports.read(path, '')) === null && this.path === path)
      throw errorWithCode(NOTE_MISSING, 'The note was deleted.')
  }

  /** Saves everything typed up to now. If that fails, it returns false, and the session keeps the text. */
  async save(trigger: SaveTrigger): Promise<boolean> {
    const wanted = this.#edits
    while (this.#savedEdits < wanted) {
      // The file is being moved. The caller that moves it has already had the text saved.
      if (this.#locked && trigger !== 'registry') return false
      // Saving what was typed since then would create a second file at the old place.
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

  /** Tries again whenever the file has changed since the session last read it. */
  async #write(): Promise<boolean> {
    for (let attempt = 0; attempt < mostAttempts; attempt++) {
      const { path, text } = this
      const typed = this.#typed
      const edits = this.#edits
      const stored = this.#disk.withText(text, () => textChanges(typed))
      if (stored === this.#disk.stored && this.#version !== null && !this.#keepsOther) {
        // The user has undone all changes. What other programs wrote meanwhile still has to be read.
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
        // If the file was renamed meanwhile, the text is in the renamed file.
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

  /** The file has changed since it was read. A text that can't be merged is replaced later, and kept as a copy. */
  #meet(current: NoteText | null, written: string) {
    if (current && this.#takesIn(current)) return this.#merge(current)
    this.#version = current?.version ?? null
    this.#keepsOther = current !== null && current.text !== this.#disk.stored && current.text !== written
  }

  /** Reads the file after it was written, by Yorv or by another program. Unsaved text is never replaced. */
  async fileChanged(version?: string): Promise<void> {
    await this.#writing
    const { path } = this
    const known = this.#version
    if (version === known) return
    const current = await this.#ports.read(path, known ?? '')
    // A running save compares the file by itself, and a finished one already knows the new version.
    if (!current || this.#writing || this.#version !== known || this.path !== path) return
    if (this.#takesIn(current)) this.#merge(current)
  }

  /** Whether the file's text can be merged. If the user has undone all changes, there is nothing to protect. */
  #takesIn({ isOwn, isUtf8, isWriteProtected, text }: NoteText): boolean {
    const old = this.#disk.text
    if (isOwn || !this.unsaved || this.text === old) return true
    if (!isUtf8 || isWriteProtected) return false
    return joinsTyping(old, new StoredText(text).text, this.#typed, this.#own)
  }

  /** Merges the file's text into the editors. What the user has typed stays, and stays unsaved. */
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
    // New lines at the very start push the first line down, with the cursor in it. Elsewhere they go behind the cursor.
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
    // Lines that are added at the very start push down an anchor in the first line, too.
    for (const anchor of this.#anchors) anchor.at = areFirst ? changes.mapPos(anchor.at, 1) : anchor.after(changes)
    for (const viewer of this.viewers) viewer.follow(changes)
  }

  /** While the session is locked, it saves only for the registry. What is typed meanwhile is saved afterwards. */
  lock(locked: boolean) {
    if (locked && !this.#locked) {
      this.#editsBeforeLock = this.#edits
      this.#moving = new Promise((resolve) => (this.#moved = resolve))
    }
    this.#locked = locked
    if (!locked) this.#moved()
    for (const viewer of this.viewers) viewer.lock(locked)
    if (locked || !this.unsaved) return
    // Without an editor, the user can't save it by hand.
    if (this.viewers.size) this.#schedule()
    else void this.save('auto')
  }

  /** The file was moved or renamed. */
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

  /** Stores the unsaved text outside of the vault, in case it can't be saved before the page closes. */
  async keepCopy(): Promise<boolean> {
    this.#copy.stop()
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

  #forgetCopy(path: string) {
    this.#copy.stop()
    this.#ports.forget(path)
    if (this.unsaved) this.#copy.schedule()
  }
}
