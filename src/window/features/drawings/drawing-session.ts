import { excalidrawDrawingFile, type DrawingElement, type ExcalidrawScene } from '#core/drawings/index.ts'
import type { NoteText, NoteWriteAnswer } from '#shared/notes/index.ts'
import { DrawingBaseline, type ShownDrawing } from './drawing-baseline.ts'

export interface DrawingSessionPorts {
  /** Null if the file is gone, or still has the known version. */
  read(path: string, known: string): Promise<NoteText | null>
  write(path: string, text: string, given: { expected: string | null; keepsOther: boolean }): Promise<NoteWriteAnswer>
  keep(path: string, copy: string): Promise<void>
  forget(path: string): Promise<void>
  onUnsaved(path: string, unsaved: boolean): void
  onSaved(elementCount: number): void
  onFailure(error: unknown): void
  /** Another program had changed the drawing as well; its version is now in a copy. */
  onOtherKept(copy: string): void
}

/** The whiteboard that shows the drawing. */
export interface DrawingViewer {
  /** Elements of a file as the whiteboard shows them. */
  restore(elements: readonly DrawingElement[]): readonly DrawingElement[]
  show(drawing: ShownDrawing): void
  lock(locked: boolean): void
}

const SAVE_DELAY_MS = 1000
/** For those who never pause. */
const LONGEST_UNSAVED_MS = 5000
const RETRY_DELAY_MS = 10_000
/** Each refusal means that somebody else has written. */
const MOST_ATTEMPTS = 50

/** Changes with each stroke, but not while scrolling; quick enough for each movement of the pointer. */
function fingerprint({ elements, appState }: ShownDrawing): string {
  let versions = 0
  for (const element of elements) versions += (element as { version?: number }).version ?? 0
  return [versions, elements.length, appState.viewBackgroundColor, appState.gridSize].join()
}

/**
 * One open drawing and its way to the disk, as `NoteSession` is for notes. It exists only for a file that could be read,
 * and outlives its whiteboard as long as something is unsaved.
 */
export class DrawingSession {
  path: string
  viewer: DrawingViewer | null = null
  #ports: DrawingSessionPorts
  /** The file's text, into which the drawing is written. */
  #stored: string
  /** The state of the file that holds it; null once it is gone. */
  #version: string | null
  #scene: ExcalidrawScene
  /** Exists once the whiteboard has shown the scene. */
  #baseline: DrawingBaseline | null = null
  #shown: ShownDrawing | null = null
  #fingerprint = ''
  #edits = 0
  #savedEdits = 0
  #hasFailed = false
  #locked = false
  /** The path under which a copy of the unsaved drawing is kept. */
  #copyPath: string | null = null
  #saving: Promise<boolean> | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #unsavedSince = 0

  constructor(path: string, { text, version }: NoteText, scene: ExcalidrawScene, ports: DrawingSessionPorts) {
    this.path = path
    this.#stored = text
    this.#version = version
    this.#scene = scene
    this.#ports = ports
  }

  get unsaved(): boolean {
    return this.#edits > this.#savedEdits
  }

  /** What a whiteboard has to show first. */
  get drawing(): ShownDrawing {
    return this.#shown ?? this.#scene
  }

  /** Called at every change of the whiteboard, also of its view. */
  changed(shown: ShownDrawing): void {
    this.#shown = shown
    const now = fingerprint(shown)
    if (now === this.#fingerprint) return
    this.#fingerprint = now
    // The whiteboard first shows the file, with what it adds by itself.
    if (!this.#baseline) this.#baseline = new DrawingBaseline(this.#scene, shown)
    else this.#setChanged()
  }

  /** Goes on with what could not be saved before the program ended; `before` is the file on which it was drawn. */
  resume(before: ExcalidrawScene, drawn: ExcalidrawScene): void {
    const theirs = this.#scene
    const merged = new DrawingBaseline(before, before).merge(theirs, theirs.elements, drawn)
    this.#baseline = merged.baseline
    this.#shown = merged.shown
    this.#fingerprint = fingerprint(merged.shown)
    this.#copyPath = this.path
    this.#setChanged()
  }

  #setChanged(): void {
    if (!this.unsaved) this.#ports.onUnsaved(this.path, true)
    this.#edits++
    this.#schedule()
  }

  #schedule(delay = SAVE_DELAY_MS): void {
    clearTimeout(this.#timer)
    this.#unsavedSince ||= Date.now()
    const left = this.#unsavedSince + Math.max(delay, LONGEST_UNSAVED_MS) - Date.now()
    this.#timer = setTimeout(() => void this.save(), Math.min(delay, left))
  }

  /** Saves all that was drawn up to now; false if that failed, and the drawing is then kept. */
  async save(isAskedByRegistry = false): Promise<boolean> {
    const wanted = this.#edits
    while (this.#savedEdits < wanted) {
      // The file is being moved, and whoever moves it has saved this drawing before.
      if (this.#locked && !isAskedByRegistry) return false
      this.#saving ??= this.#save().finally(() => (this.#saving = null))
      if (!(await this.#saving)) return false
    }
    return true
  }

  async #save(): Promise<boolean> {
    clearTimeout(this.#timer)
    this.#unsavedSince = 0
    try {
      this.#savedEdits = await this.#write()
      this.#hasFailed = false
      if (this.unsaved) return true
      this.#ports.onUnsaved(this.path, false)
      this.#forgetCopy()
      return true
    } catch (error) {
      console.error('[ExcalidrawEditor] Save error:', error)
      if (!this.#hasFailed) this.#ports.onFailure(error)
      this.#hasFailed = true
      this.#schedule(RETRY_DELAY_MS)
      void this.keepCopy()
      return false
    }
  }

  /** Tries until the file is the one that was drawn on. Returns how many edits the file holds now. */
  async #write(): Promise<number> {
    let keepsOther = false
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const edits = this.#edits
      const changes = this.#baseline!.changes(this.#shown!)
      if (!changes) return edits
      const text = await excalidrawDrawingFile.build(this.path, changes.scene, this.#stored, this.#scene)
      const answer = await this.#ports.write(this.path, text, { expected: this.#version, keepsOther })
      if ('version' in answer) {
        this.#baseline = changes.saved
        this.#scene = changes.scene
        this.#stored = text
        this.#version = answer.version
        if (answer.keptAs) this.#ports.onOtherKept(answer.keptAs)
        this.#ports.onSaved(changes.scene.elements.length)
        return edits
      }
      keepsOther = await this.#meet(answer.current)
    }
    throw new Error('The drawing kept changing.')
  }

  /** Null for a damaged file, and for text that could not be written back as it was. */
  #parse = async ({ text, isUtf8 }: NoteText) => (isUtf8 ? excalidrawDrawingFile.parse(this.path, text) : null)

  /** The file is not as it was. True if it must be kept, since another program has drawn in it. */
  async #meet(current: NoteText | null): Promise<boolean> {
    if (!current) {
      this.#version = null
      return false
    }
    const scene = await this.#parse(current)
    const isSameDrawing = scene && JSON.stringify(scene) === JSON.stringify(this.#scene)
    if (scene && (current.isOwn || isSameDrawing)) {
      this.#take(current, scene)
      return false
    }
    this.#version = current.version
    return current.text !== this.#stored
  }

  /** The file was written, perhaps by ourselves. What the user has drawn wins over other programs. */
  async fileChanged(version?: string): Promise<void> {
    await this.#saving
    const known = this.#version
    if (version === known) return
    const current = await this.#ports.read(this.path, known ?? '')
    if (!current || (this.unsaved && !current.isOwn)) return
    const scene = await this.#parse(current)
    // A save may have met the file meanwhile. A damaged file is left alone; the next save keeps a copy of it.
    if (scene && !this.#saving && this.#version === known) this.#take(current, scene)
  }

  #take({ text, version }: NoteText, scene: ExcalidrawScene): void {
    this.#stored = text
    this.#version = version
    this.#scene = scene
    if (!this.#baseline || !this.#shown) return this.viewer?.show(scene)
    const restored = this.viewer?.restore(scene.elements) ?? scene.elements
    const merged = this.#baseline.merge(scene, restored, this.#shown)
    this.#baseline = merged.baseline
    this.#shown = merged.shown
    this.#fingerprint = fingerprint(merged.shown)
    this.viewer?.show(merged.shown)
  }

  /** While locked nobody draws, and only the registry may ask for a save. */
  lock(locked: boolean): void {
    this.#locked = locked
    this.viewer?.lock(locked)
    if (!locked && this.unsaved) this.#schedule()
  }

  /** The file has been moved. */
  follow(newPath: string): void {
    const oldPath = this.path
    this.path = newPath
    if (!this.unsaved) return
    this.#ports.onUnsaved(oldPath, false)
    this.#ports.onUnsaved(newPath, true)
  }

  /** So that the drawing is there again if it can't be saved before the program ends. */
  async keepCopy(): Promise<void> {
    const changes = this.unsaved ? this.#baseline?.changes(this.#shown!) : null
    if (!changes) return
    if (this.#copyPath !== this.path) this.#forgetCopy()
    this.#copyPath = this.path
    await this.#ports.keep(this.path, JSON.stringify({ before: this.#scene, drawn: changes.scene }))
  }

  #forgetCopy(): void {
    if (this.#copyPath) void this.#ports.forget(this.#copyPath)
    this.#copyPath = null
  }
}
