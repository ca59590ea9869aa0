import { useLayoutEffect, useRef, type FocusEvent, type RefObject } from 'react'

interface FocusInList {
  /** A selector for the items of the list. */
  items: string
  /** What gets the focus in an item, given what had it in the one that left. */
  partOf(item: HTMLElement, before: HTMLElement): HTMLElement | null
  /** Gets the focus once the last item has left. */
  whenEmpty(): HTMLElement | null | undefined
}

/**
 * Keeps the focus in a list when the focused item disappears. The focus goes to the next item, or from the last one to
 * the previous. The browser would drop it, and the next keys would go to another part of the window. Returns the list's
 * event handlers.
 */
export function useFocusInList(list: RefObject<HTMLElement | null>, { items, partOf, whenEmpty }: FocusInList) {
  const last = useRef<{ part: HTMLElement; item: HTMLElement; isIn: boolean } | null>(null)
  const order = useRef<HTMLElement[]>([])
  useLayoutEffect(() => {
    if (!last.current) return
    const { part, item, isIn } = last.current
    if (item.isConnected || !isIn) {
      order.current = [...(list.current?.querySelectorAll<HTMLElement>(items) ?? [])]
      return
    }
    // What was opened from the item still has the focus.
    if (document.activeElement !== document.body) return
    last.current = null
    const at = order.current.indexOf(item)
    const isThere = (one: HTMLElement) => one.isConnected
    const next = order.current.slice(at + 1).find(isThere) ?? order.current.slice(0, at).findLast(isThere)
    ;(next ? partOf(next, part) : whenEmpty())?.focus()
  })
  // React reports no focus that returns while it renders, such as from a dialog that closes.
  useLayoutEffect(() => {
    const element = list.current!
    const follow = ({ target }: Event) => {
      const part = target as HTMLElement
      const item = part.closest<HTMLElement>(items)
      // The pointer needs no focus, and the keys of who uses it are meant for the page.
      last.current = item && part.matches(':focus-visible') ? { part, item, isIn: true } : null
      order.current = [...element.querySelectorAll<HTMLElement>(items)]
    }
    element.addEventListener('focusin', follow)
    return () => element.removeEventListener('focusin', follow)
  }, [list, items])
  return {
    onFocus({ target }: FocusEvent<HTMLElement>) {
      // Menus and dialogs of an item stand elsewhere in the page.
      if (!list.current?.contains(target)) last.current &&= { ...last.current, isIn: true }
    },
    onBlur({ target }: FocusEvent<HTMLElement>) {
      // The list keeps its focus while another window is in front.
      if (last.current && document.activeElement !== target) last.current.isIn = false
    },
  }
}
