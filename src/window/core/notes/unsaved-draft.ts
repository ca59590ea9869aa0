import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { draftPath } from '#shared/notes/index.ts'
import { withSpaceAfter } from '#shared/search/unspaced-search.ts'
import { finishBeforeLeaving } from '../lib/finish-before-leaving.ts'
import { requireAppBridge } from '../runtime/index.ts'
import { appStore } from '../workspace/index.ts'

const STORE_DELAY = 1000

/**
 * The text of a field that belongs to no note yet. Text that was not saved comes back the next time, even if the
 * program ended meanwhile.
 */
export class UnsavedDraft {
  #text = ''
  readonly #separator: string
  /** What is being saved, the oldest first. */
  readonly #sent = new Set<{ text: string }>()
  #name: string | null = null
  /** The text is null once storing it has failed. */
  #stored: { path: string; text: string | null; done: Promise<void> } | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #loading: Promise<void> | undefined

  /** The separator stands between a text that was not saved and what is written after it. */
  constructor(separator = '\n') {
    this.#separator = separator
  }

  get text(): string {
    return this.#text
  }

  get isBlank(): boolean {
    return this.#text.trim() === ''
  }

  /** For a field that is shown again: the next thought begins behind what was left, and not glued to it. */
  get textToGoOn(): string {
    if (this.isBlank) return ''
    if (this.#separator === ' ') return withSpaceAfter(this.#text)
    return this.#text.endsWith(this.#separator) ? this.#text : this.#text + this.#separator
  }

  write(text: string): void {
    this.#text = text
    this.#timer ??= setTimeout(() => void this.#store().catch(warn), STORE_DELAY)
  }

  /**
   * Empties the field at once, for the next text, and keeps this one until it is saved. When `save` throws, so does this,
   * and the text is in the field again.
   */
  send(text: string, save: () => Promise<unknown>): Promise<void> {
    return finishBeforeLeaving(this.#send(text, save))
  }

  async #send(text: string, save: () => Promise<unknown>): Promise<void> {
    const sent = { text }
    this.#sent.add(sent)
    this.write('')
    try {
      await save()
    } catch (error) {
      this.#text = this.#joined([text, this.#text])
      throw error
    } finally {
      this.#sent.delete(sent)
      await this.#store().catch(warn)
    }
  }

  #joined(texts: readonly string[]): string {
    return texts.filter((text) => text.trim()).join(this.#separator)
  }

  /** Call this after saving, so that the saved text doesn't come back after a crash. */
  saved(left: string): void {
    this.#text = left
    void this.#store().catch(warn)
  }

  /** Call this before the field is shown. Each window gives its field another name. */
  load(name: string): Promise<void> {
    return (this.#loading ??= this.#load(name).catch(warn))
  }

  async #load(name: string): Promise<void> {
    this.#name = name
    addEventListener(SAVE_EVENT, (event) => {
      const { path, wait } = (event as CustomEvent<SaveRequest>).detail
      if (path === undefined) wait(this.#store())
    })
    addEventListener('pagehide', () => void this.#store().catch(warn))
    const path = this.#path
    const found = path && (await requireAppBridge().findUnsavedText(path))
    // The user may have begun to type meanwhile.
    if (!found || this.#text) return
    this.#text = found
    this.#stored = { path, text: found, done: Promise.resolve() }
  }

  /** The text is stored like the unsaved text of a note, outside the vault and the index. */
  get #path(): string | null {
    const { vaultPath } = appStore.getState()
    return vaultPath && this.#name ? draftPath(vaultPath, this.#name) : null
  }

  async #store(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const [path, before] = [this.#path, this.#stored]
    const text = this.#joined([...Array.from(this.#sent, (sent) => sent.text), this.#text])
    if (!path) return
    // The call before the page closes has to know whether this succeeds.
    if (before?.path === path && before.text === text) return before.done
    if (!before && !text.trim()) return
    const stored: typeof before = { path, text, done: replaceStored(before?.path, path, text) }
    this.#stored = stored
    try {
      await stored.done
    } catch (error) {
      stored.text = null
      // An empty field loses nothing.
      if (text.trim()) throw error
      warn(error)
    }
  }
}

async function replaceStored(oldPath: string | undefined, path: string, text: string): Promise<void> {
  const bridge = requireAppBridge()
  // The user has switched to another vault meanwhile.
  if (oldPath !== undefined && oldPath !== path) await bridge.forgetUnsavedText(oldPath)
  await (text.trim() ? bridge.keepUnsavedText(path, text) : bridge.forgetUnsavedText(path))
}

const warn = (error: unknown) => console.warn('[UnsavedDraft] The text was not kept:', error)
