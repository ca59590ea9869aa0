export interface NoteSessionPorts {
  read(path: string): Promise<string>
  write(path: string, text: string): Promise<void>
  /** Whether the disk lacks the last text. */
  onUnsaved(path: string, unsaved: boolean): void
  /** A save has failed; the text is kept and tried again. */
  onFailure(path: string, error: unknown): void
  /** Another program wrote the file while text waited here. Nothing is replaced by itself. */
  onConflict(path: string, theirs: string): void
}

const saveDelay = 1000
const retryDelay = 10_000

/** The text of one open note on its way to the disk. It outlives the view, as long as something is unsaved. */
export class NoteSession {
  path: string
  #ports: NoteSessionPorts
  #disk: string
  #text: () => string
  #unsaved = false
  #gone = false
  #held = false
  #running: Promise<boolean> | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  /** `disk` is the text as it was read. */
  constructor(path: string, disk: string, ports: NoteSessionPorts) {
    this.path = path
    this.#disk = disk
    this.#text = () => disk
    this.#ports = ports
  }

  get unsaved(): boolean {
    return this.#unsaved
  }

  get text(): string {
    return this.#unsaved ? this.#text() : this.#disk
  }

  /** Called at every edit, so the text itself is only asked for when it is saved. */
  edited(text: () => string) {
    this.#text = text
    this.#setUnsaved(true)
    this.#schedule(saveDelay)
  }

  /** Saves what is pending; false when that failed, and the text is then kept. */
  async flush(): Promise<boolean> {
    clearTimeout(this.#timer)
    if (this.#running) {
      const saved = await this.#running
      return this.#unsaved && saved ? this.flush() : saved
    }
    if (!this.#unsaved || this.#gone) return true
    if (this.#held) return false
    this.#running = this.#save()
    const saved = await this.#running
    this.#running = null
    return saved
  }

  async #save(): Promise<boolean> {
    while (this.#unsaved && !this.#gone && !this.#held) {
      const text = this.#text()
      this.#unsaved = false
      try {
        await this.#ports.write(this.path, text)
        this.#disk = text
      } catch (error) {
        this.#unsaved = true
        this.#schedule(retryDelay)
        this.#ports.onFailure(this.path, error)
        return false
      }
    }
    if (!this.#unsaved) this.#ports.onUnsaved(this.path, false)
    return !this.#unsaved
  }

  /** The file was written, perhaps by ourselves. Answers the text that the view should now show, if any. */
  async fileChanged(): Promise<string | null> {
    await this.#running
    const theirs = await this.#ports.read(this.path)
    await this.#running
    if (this.#gone || theirs === this.#disk) return null
    if (this.#unsaved) {
      if (theirs !== this.#text()) this.#ports.onConflict(this.path, theirs)
      return null
    }
    this.#disk = theirs
    return theirs
  }

  /** While held, nothing is written: the file is on its way elsewhere. */
  hold(held: boolean) {
    this.#held = held
    if (!held && this.#unsaved) this.#schedule(saveDelay)
  }

  /** The file now lives elsewhere. */
  follow(newPath: string) {
    if (this.#unsaved) this.#ports.onUnsaved(this.path, false)
    this.path = newPath
    if (this.#unsaved) this.#ports.onUnsaved(newPath, true)
  }

  discard() {
    clearTimeout(this.#timer)
    this.#gone = true
    this.#setUnsaved(false)
  }

  #setUnsaved(unsaved: boolean) {
    if (this.#unsaved === unsaved) return
    this.#unsaved = unsaved
    this.#ports.onUnsaved(this.path, unsaved)
  }

  #schedule(delay: number) {
    clearTimeout(this.#timer)
    if (!this.#gone) this.#timer = setTimeout(() => void this.flush(), delay)
  }
}
