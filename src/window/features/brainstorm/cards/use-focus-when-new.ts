import { useLayoutEffect, useRef } from 'react'

/** Gives the focus to the field in an element: an input method needs it before the first key. */
export function useFocusWhenNew(isNew: boolean) {
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const field = isNew && element.current?.querySelector('textarea')
    if (!field) return
    field.focus({ preventScroll: true })
    field.select()
  }, [isNew])
  return element
}
