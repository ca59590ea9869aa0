import { useEffect, useEffectEvent } from 'react'
import { FRAME_CONTROL_KEY } from '#shared/frame-entered.ts'
import { turnOf } from '#shared/shortcut-key.ts'
import type { BoardEditor } from './board-editor.ts'

/** The keys work while the focus is in the board or on nothing: elsewhere nobody means the selected card. */
export function useBoardKeys(editor: BoardEditor, isFocusedPane: boolean): void {
  function isMeant(event: Event): boolean {
    const { target, defaultPrevented } = event
    if (defaultPrevented || !(target instanceof Element)) return false
    // A field in which something was written has taken these keys already.
    const isTurn = event instanceof KeyboardEvent && turnOf(event) !== undefined
    if (isTurn ? (target as HTMLElement).isContentEditable : editor.isWriting(target)) return false
    const isInside = editor.camera.element?.parentElement?.contains(target)
    return isInside || (isFocusedPane && target === document.body)
  }
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === ' ') editor.holdSpace(true)
    if (isMeant(event) && editor.pressKey(event)) event.preventDefault()
  })
  const copy = useEffectEvent((event: ClipboardEvent) => {
    if (isMeant(event) && editor.copy(event.clipboardData!)) event.preventDefault()
  })
  const cut = useEffectEvent((event: ClipboardEvent) => {
    if (isMeant(event) && editor.cut(event.clipboardData!)) event.preventDefault()
  })
  const paste = useEffectEvent((event: ClipboardEvent) => {
    if (!isMeant(event)) return
    event.preventDefault()
    editor.paste(event.clipboardData!)
  })
  useEffect(() => {
    const stop = new AbortController()
    const options = { signal: stop.signal }
    const release = () => editor.holdSpace(false)
    /** While Ctrl is held, the wheel is for the board. Over a page in a card, it would zoom the whole window. */
    const holdZoom = (isHeld: boolean) => editor.camera.element?.toggleAttribute('data-zooms', isHeld)
    // The key may be released in another window, which only the pointer tells.
    for (const kind of ['keydown', 'keyup', 'pointermove'] as const)
      addEventListener(kind, ({ ctrlKey, metaKey }) => holdZoom(ctrlKey || metaKey), { ...options, capture: true })
    addEventListener(FRAME_CONTROL_KEY, (event) => holdZoom((event as CustomEvent<boolean>).detail), options)
    addEventListener('keydown', press, options)
    // Whoever keeps copied words private has to find them in the event.
    addEventListener('copy', copy, { ...options, capture: true })
    addEventListener('cut', cut, { ...options, capture: true })
    addEventListener('paste', paste, options)
    addEventListener('keyup', (event) => event.key === ' ' && release(), options)
    addEventListener('blur', release, options)
    return () => stop.abort()
  }, [editor])
}
