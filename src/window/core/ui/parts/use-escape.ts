import { useEffect, useEffectEvent, type RefObject } from 'react'
import { isTopmost, openLayers } from './open-layers.ts'

interface Open {
  part: RefObject<Element | null>
  close(): void
}

/** In the order in which they opened. */
const open: Open[] = []

function press(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
  // What lies above the page closes first.
  const reached = open.filter(({ part }) => part.current && (!openLayers.length || isTopmost(part.current)))
  const chosen = reached.findLast(({ part }) => part.current!.contains(event.target as Node)) ?? reached.at(-1)
  if (!chosen) return
  event.preventDefault()
  event.stopPropagation()
  chosen.close()
}

/**
 * Closes a part of the page by Escape, wherever the focus is, but only if no field, editor or menu uses the key: there it gives
 * up a name, or ends Vim's insert mode. Of several open parts, the one with the focus closes, and otherwise the newest.
 */
export function useEscape(part: RefObject<Element | null>, isOpen: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (!isOpen) return
    const entry: Open = { part, close: () => close() }
    open.push(entry)
    // Comes before the window's shortcuts and the dialogs, which listen on the window.
    document.addEventListener('keydown', press)
    return () => {
      open.splice(open.indexOf(entry), 1)
      if (!open.length) document.removeEventListener('keydown', press)
    }
  }, [part, isOpen])
}
