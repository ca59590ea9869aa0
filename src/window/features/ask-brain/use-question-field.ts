import { useEffect, useRef } from 'react'

/** A field that can't be used for a moment loses the focus. The one in which the question was asked gets it back. */
export function useQuestionField(isLoading: boolean) {
  const field = useRef<HTMLInputElement>(null)
  const hasAsked = useRef(false)
  useEffect(() => {
    if (isLoading || !hasAsked.current) return
    hasAsked.current = false
    if (document.activeElement === document.body) field.current?.focus()
  }, [isLoading])
  return { field, markAsked: () => void (hasAsked.current = true) }
}
