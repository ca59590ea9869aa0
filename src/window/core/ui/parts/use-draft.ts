import { useRef, useState, type ChangeEvent, type FocusEvent, type KeyboardEvent } from 'react'

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * A text field whose value counts when the user leaves it or presses Enter, since every change is written to a note. A
 * date that was picked with the pointer counts at once.
 */
export function useDraft(value: string, onDone: (text: string) => void) {
  const [typed, setTyped] = useState<string | null>(null)
  const hasKeys = useRef(false)
  const finish = (field: Field, text: string | null) => {
    hasKeys.current = false
    setTyped(null)
    // Half a date has no value, but isn't empty either.
    if (text !== null && text !== value && !field.validity.badInput) onDone(text)
  }
  return {
    value: typed ?? value,
    onChange({ target }: ChangeEvent<Field>) {
      const isPicked = /date|time/.test(target.type) && !hasKeys.current
      if (isPicked) finish(target, target.value)
      else setTyped(target.value)
    },
    onKeyDown(event: KeyboardEvent<Field>) {
      hasKeys.current = true
      if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
      event.preventDefault()
      event.currentTarget.blur()
    },
    onBlur: ({ target }: FocusEvent<Field>) => finish(target, typed),
  }
}
