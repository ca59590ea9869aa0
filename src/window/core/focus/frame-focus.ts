import { FRAME_ENTERED } from '#shared/frame-entered.ts'

/** What had the focus last outside of all frames. */
let focusedBefore: EventTarget | null = null
/** The frame in which the user is. */
let entered: HTMLIFrameElement | null = null
/** The user has pressed something outside of all frames, and not gone into one since. */
let isOutside = false

const focusedFrame = () => {
  const { activeElement } = document
  return activeElement instanceof HTMLIFrameElement ? activeElement : null
}

/** A page loses the clicks that come before it is drawn, so what is behind its frame gets them (`base.css`). */
function frameAt({ target, clientX, clientY }: MouseEvent): HTMLIFrameElement | undefined {
  if (target instanceof HTMLIFrameElement) return target
  if (!(target instanceof Element)) return undefined
  return [...target.querySelectorAll<HTMLIFrameElement>('.cm-content iframe')].find((frame) => {
    const { left, right, top, bottom } = frame.getBoundingClientRect()
    return left <= clientX && clientX <= right && top <= clientY && clientY <= bottom
  })
}

const endLoading = (frame: HTMLIFrameElement) => void (frame.dataset.loaded = '')

function press(event: MouseEvent): void {
  entered = null
  isOutside = true
  const frame = frameAt(event)
  if (!frame) return
  event.stopPropagation()
  // Otherwise what stands around the frame gets the focus right afterwards.
  event.preventDefault()
  frame.focus({ preventScroll: true })
  // Some pages never end to load, and still can be used.
  if (event.type === 'mousedown') endLoading(frame)
}

function remember({ target, isTrusted }: FocusEvent): void {
  entered = focusedFrame()
  if (!entered) focusedBefore = target
  // This window has led there.
  else if (isTrusted) isOutside = false
}

/** For some seconds after a click in it, a page may take the focus, though the user has gone on to a text meanwhile. */
function giveBack({ detail: isByClick }: CustomEvent<boolean>): void {
  if (isByClick) isOutside = false
  if (isOutside && focusedFrame() && focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
}

/** For a click in a frame, the browser only says that the window has lost the focus. */
function enter({ target }: FocusEvent): void {
  if (target !== window) return
  queueMicrotask(() => {
    const frame = focusedFrame()
    if (frame && frame !== entered)
      frame.dispatchEvent(new FocusEvent('focusin', { bubbles: true, relatedTarget: focusedBefore }))
  })
}

/** A page that has loaded, or leads on to another site, loses the focus to the window, though nobody has left it. */
function comeBack({ target }: FocusEvent): void {
  const frame = entered
  if (target !== window || !frame) return
  // What takes the focus on purpose says so right after this event.
  setTimeout(() => {
    if (frame !== entered) return
    frame.blur()
    frame.focus({ preventScroll: true })
  })
}

const leave = () => void (entered = null)

/** A key by which the user leaves a frame, such as Escape in a PDF, is repeated on it. */
const followKey = ({ isTrusted }: KeyboardEvent) => isTrusted || leave()

/** A page is drawn a moment after it has loaded. */
const DRAWN_AFTER_MS = 200

const load = ({ target }: Event) =>
  target instanceof HTMLIFrameElement && setTimeout(() => endLoading(target), DRAWN_AFTER_MS)

/**
 * What is typed after a click on a page in a frame is for this page, also while it is still loading. Returns the function
 * that ends this.
 */
export function followFrameFocus(): () => void {
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  for (const type of ['pointerdown', 'mousedown'] as const) addEventListener(type, press, options)
  addEventListener(FRAME_ENTERED, (event) => giveBack(event as CustomEvent<boolean>), options)
  addEventListener('focusout', leave, options)
  addEventListener('keydown', followKey, options)
  addEventListener('focusin', remember, options)
  addEventListener('blur', enter, options)
  addEventListener('focus', comeBack, options)
  // This event doesn't reach the window.
  document.addEventListener('load', load, options)
  return () => stop.abort()
}
