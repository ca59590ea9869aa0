import { EDITOR_SAVE_REQUIRED, openEditorRegistry } from '#core/note-files/index.ts'
import { DelayedCopy } from '#core/open-files/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { appStore, isUnlocked } from '#core/workspace/index.ts'
import { setUnsaved } from '#core/workspace/unsaved-notes.ts'
import { earlyWordsPath } from '#shared/notes/index.ts'
import { isBelow, isLockedFilePath, pathAfterMove } from '#shared/paths/index.ts'
import type { NoteSession } from './note-session.ts'
import { isInText, packChange, unpackChange } from './unsaved-change.ts'
import { createNoteOfCopy } from './unsaved-copies.ts'

const waiting = new Set<EarlyWords>()
const find = (path: string) => [...waiting].find((words) => words.path === path)

const warn = (error: unknown) => console.warn('[Editor] Copy of early words failed:', error)
const forget = (path: string) => requireAppBridge().forgetUnsavedText(earlyWordsPath(path)).catch(warn)

/**
 * What was typed for a note before it was read, as on a disk that is slow or doesn't answer. It stands on an empty page,
 * and waits for its note wherever the user goes.
 */
export class EarlyWords {
  path: string
  text: string
  /** The editor whose page shows the words. */
  editor: object | null = null
  #hasCopy: boolean
  readonly #later = new DelayedCopy(() => void this.keep())
  readonly #unregister: () => void

  constructor(path: string, text = '') {
    this.path = path
    this.text = text
    this.#hasCopy = text !== ''
    waiting.add(this)
    this.#unregister = openEditorRegistry.register({
      path: () => this.path,
      pause() {},
      flush: async (accepts) => {
        if (accepts(this.path) && !(await this.keep())) throw new Error(EDITOR_SAVE_REQUIRED)
      },
      rename: (from, to) => this.#follow(pathAfterMove(this.path, from, to)),
      keepCopy: () => this.keep(),
    })
  }

  write(text: string): void {
    this.text = text
    setUnsaved(this.path, text !== '')
    this.#later.schedule()
  }

  leave(): void {
    this.editor = null
    if (!this.text) this.forget()
  }

  /** For words that stay in their copy. */
  end(): void {
    this.#later.stop()
    this.#unregister()
    waiting.delete(this)
    setUnsaved(this.path, false)
  }

  /** Words of a locked note must not stay in memory. The key is forgotten only after they were kept. */
  async lock(): Promise<void> {
    if ((await this.keep()) && !isUnlocked(this.path)) this.end()
  }

  /** For words that are elsewhere now. They stay in their copy until `isSafe` is true. */
  forget(isSafe = Promise.resolve(true)): void {
    this.end()
    if (this.#hasCopy) void isSafe.then((isKept) => (isKept ? forget(this.path) : undefined))
  }

  /** Returns false if that fails. */
  async keep(): Promise<boolean> {
    this.#later.stop()
    const { path, text } = this
    if (!text) {
      if (this.#hasCopy) await forget(path)
      return true
    }
    this.#hasCopy = true
    try {
      await requireAppBridge().keepUnsavedText(earlyWordsPath(path), packChange({ from: 0, to: 0, insert: text }, ''))
      return true
    } catch (error) {
      warn(error)
      return false
    }
  }

  #follow(path: string): void {
    if (path === this.path) return
    const oldPath = this.path
    setUnsaved(oldPath, false)
    this.path = path
    this.write(this.text)
    void this.keep().then((isKept) => (isKept ? forget(oldPath) : undefined))
  }
}

/** Returns null if another editor shows them already. */
export function showEarlyWords(path: string, editor: object): EarlyWords | null {
  const words = find(path) ?? new EarlyWords(path)
  if (words.editor && words.editor !== editor) return null
  words.editor = editor
  return words
}

export const hasEarlyWords = (path: string): boolean => Boolean(find(path)?.text)

/** Finds those that were typed before the last start. */
export async function loadEarlyWords({ path, text }: NoteSession): Promise<void> {
  if (find(path)) return
  const copy = await requireAppBridge().findUnsavedText(earlyWordsPath(path))
  if (copy === null || find(path)) return
  const words = unpackChange(copy, '').change.insert
  // The program may have ended before this copy was removed.
  if (isInText(words, text)) return forget(path)
  new EarlyWords(path, words)
}

/**
 * Returns the words for a note that was read now, unless another editor still shows them. The caller has to write them
 * into the note at once.
 */
export function takeEarlyWords(session: NoteSession, editor: object): string {
  const { path } = session
  const words = find(path)
  if (!words || !session.isWritable || (words.editor && words.editor !== editor)) return ''
  // By then the session knows them.
  words.forget(Promise.resolve().then(() => session.keepCopy()))
  return words.text
}

/**
 * Makes a note of the words that were typed for a board or a read-only note. One beside a protected board could be read by
 * everybody.
 */
export async function moveEarlyWordsBeside(path: string): Promise<void> {
  const words = find(path)
  if (!words?.text.trim() || isLockedFilePath(path) || !(await createNoteOfCopy(path, words.text))) return
  words.forget()
}

appStore.subscribe(({ vaultPath, unlockedProtectedRoots }, before) => {
  if (vaultPath === before.vaultPath && unlockedProtectedRoots === before.unlockedProtectedRoots) return
  for (const words of waiting) {
    // The vault could be left only because their copies were written.
    if (!isBelow(words.path, vaultPath ?? '')) words.end()
    else if (!isUnlocked(words.path, unlockedProtectedRoots)) void words.lock()
  }
})
