import { useEffect } from 'react'
import { isCommandPress, isModifier, shortcutKeyOf } from '#shared/shortcut-key.ts'
import { doDefault, takesText } from './key-defaults.ts'

/** Whatever happens, the keys of the window work again. */
const LONGEST_WAIT = 15_000

type Input = KeyboardEvent | ClipboardEvent

const isPaste = (event: Input): event is ClipboardEvent => event.type === 'paste'

/** The browser answers it with a paste, which is what has to wait. */
const asksToPaste = (event: KeyboardEvent) =>
  event.key === 'Insert' ? event.shiftKey : isCommandPress(event) && shortcutKeyOf(event) === 'v'

/** What is pasted can only be read during the event. */
function copyOf(data: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data!.getData(type))
  for (const file of data?.files ?? []) copy.items.add(file)
  return copy
}

const again = (event: Input): Input =>
  isPaste(event)
    ? new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData: copyOf(event.clipboardData) })
    : new KeyboardEvent('keydown', event)

/** Pressed with Ctrl, these edit the text that has the focus, or move in it. Others may be for the window. */
const TEXT_KEYS = /^(shift\+)?(backspace|delete|home|end|arrow\w+|[vxz])$|^(enter|[abceiky/])$/

function isForText(event: Input): boolean {
  if (isPaste(event) || !isCommandPress(event)) return true
  return !event.altKey && TEXT_KEYS.test((event.shiftKey ? 'shift+' : '') + shortcutKeyOf(event))
}

/** Views that are about to be drawn, such as those whose code is still being loaded. */
const coming = new Set<object>()
let onAllThere = () => {}

/** For a view that is not there yet; this ends once it has been mounted and has taken the focus. */
export function useViewLoads(isLoading: boolean): void {
  useEffect(() => {
    if (!isLoading) return
    const view = {}
    coming.add(view)
    return () => {
      coming.delete(view)
      if (!coming.size) onAllThere()
    }
  }, [isLoading])
}

/** Keys and pastes that came too early, for one field or for whatever opens. They count later, in their order. */
class HeldKeys {
  #field: Element | null
  readonly #held: (Input | (() => void))[] = []
  readonly #openings: Promise<unknown>[] = []
  #pressed: Input | undefined
  over = Promise.resolve()

  constructor(field: Element | null, opening: Promise<unknown>) {
    this.#field = field
    this.waitFor(opening)
  }

  get isEmpty(): boolean {
    return !this.#held.length
  }

  waitFor(opening: Promise<unknown>) {
    this.#openings.push(opening)
  }

  moveTo(field: Element) {
    this.#field = field
  }

  push(next: Input | (() => void)) {
    this.#held.push(next)
  }

  take(event: Input) {
    if (event === this.#pressed) return
    event.stopImmediatePropagation()
    if (!isPaste(event) && asksToPaste(event)) return
    event.preventDefault()
    this.push(again(event))
  }

  /** Ends once nothing is left, or waits no longer than the timeout. */
  async replay(onEnd: () => void, timeout?: Promise<unknown>) {
    let isLate = false
    void timeout?.then(() => (isLate = true))
    for (;;) {
      const opening = isLate ? undefined : (this.#openings.shift() ?? (this.#field ? undefined : untilAllTakeKeys()))
      if (opening) {
        const isThere = opening.catch(() => {})
        await (timeout ? Promise.race([isThere, timeout]) : isThere)
        continue
      }
      const next = this.#held.shift()
      if (!next) return onEnd()
      if (typeof next === 'function') next()
      else this.#press(next)
      // What a key changes is drawn before the next one, which may be for what it opens.
      await Promise.resolve()
    }
  }

  #press(event: Input) {
    const focused = document.activeElement ?? document.body
    const target = this.#field ?? focused
    this.#pressed = event
    // A field without the focus answers to the event, but the browser would write elsewhere: even a text that was left
    // keeps its selection, and would get the words.
    if (!target.dispatchEvent(event) || target !== focused || !takesText(target)) return
    if (isPaste(event)) document.execCommand('insertText', false, event.clipboardData!.getData('text/plain'))
    else doDefault(event)
  }
}

/** For whatever has the focus once all is there. */
let forWindow: HeldKeys | null = null
const forFields = new Map<Element, HeldKeys>()

function untilAllTakeKeys(): Promise<void> | undefined {
  if (coming.size) return new Promise((resolve) => (onAllThere = resolve))
  return [...forFields.values()].find(({ isEmpty }) => !isEmpty)?.over
}

function hold(event: Input) {
  if (!isPaste(event) && isModifier(event)) return
  // What is replayed has waited for the window already.
  if (forWindow && event.isTrusted) return forWindow.take(event)
  const field = event.isTrusted ? document.activeElement : event.target
  if (isForText(event)) forFields.get(field as Element)?.take(event)
}

/** Had the focus when a word began that was not meant for it. */
let leftField: HTMLElement | null = null

/** Nothing can stop an input method from writing, but without a field its keys come plain, and are held. */
function stopComposing({ target }: Event) {
  if (!forWindow || !(target instanceof HTMLElement)) return
  leftField = target
  target.blur()
  // Where nothing has opened, the user goes on.
  forWindow.push(() => document.activeElement === document.body && leftField?.focus())
}

/** What is typed next was meant for something that could not be opened, not for what has the focus. */
export function leaveField(): void {
  leftField = null
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

function listen() {
  addEventListener('keydown', hold, true)
  addEventListener('paste', hold, true)
  addEventListener('compositionstart', stopComposing, true)
}

/**
 * Whoever presses the keys of a command types on at once, into what it opens. Until that is there, and all that is about
 * to be drawn, keys and pastes are held, so that they don't end in what has the focus now.
 */
export function holdKeysFor(opening: Promise<unknown> = Promise.resolve()): void {
  if (forWindow) return forWindow.waitFor(opening)
  listen()
  forWindow = new HeldKeys(null, opening)
  const timeout = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))
  void forWindow.replay(() => (forWindow = null), timeout)
}

declare global {
  interface Window {
    /** Ends the keeping of keys by first-look.js, and returns them. */
    takeEarlyKeys?(): KeyboardEvent[]
  }
}

/** For a window that was just drawn: keys that were pressed before count once its first views are there. */
export function takeEarlyKeys(): void {
  holdKeysFor()
  for (const event of window.takeEarlyKeys?.() ?? []) forWindow?.take(event)
}

/** The same for a field that can't be written in for a moment; the others go on. */
export function holdKeysIn(field: Element, opening: Promise<unknown>): void {
  const known = forFields.get(field)
  if (known) return known.waitFor(opening)
  listen()
  const held = new HeldKeys(field, opening)
  forFields.set(field, held)
  held.over = held.replay(() => forFields.delete(field))
}

/** Takes the next step once all that was typed for the field has counted. Returns whether it has to wait. */
export function afterKeysIn(field: Element, step: () => void): boolean {
  const held = forFields.get(field)
  const waits = held !== undefined && !held.isEmpty
  if (waits) held.push(step)
  else step()
  return waits
}

let foundFirstText = (_field: HTMLElement) => {}

/** After a start, somebody types before the editor of the open note has been loaded. */
export function holdKeysForFirstText(): void {
  const { body } = document
  const opening = new Promise<void>((resolve) => {
    foundFirstText = (field) => {
      if (document.activeElement === body) field.focus({ preventScroll: true })
      forFields.get(body)?.moveTo(field)
      resolve()
    }
    setTimeout(resolve, LONGEST_WAIT)
  })
  holdKeysIn(body, opening)
}

/** What was typed before there was a text belongs to this one. */
export function takeFirstKeys(field: HTMLElement): void {
  foundFirstText(field)
  foundFirstText = () => {}
}
