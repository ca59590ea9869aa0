import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { conversation } from './shared-conversation.ts'

/** A field that can't be used for a moment loses the focus. The one in which the question was asked gets it back. */
export function useQuestionField(isLoading: boolean) {
  const field = useRef<HTMLInputElement>(null)
  const hasAsked = useRef(false)
  const text = useStore(conversation.store, (state) => state.draft)
  useEffect(() => {
    if (isLoading || !hasAsked.current) return
    hasAsked.current = false
    if (document.activeElement === document.body) field.current?.focus()
  }, [isLoading])
  return { field, text, setText: conversation.setDraft, markAsked: () => void (hasAsked.current = true) }
}
