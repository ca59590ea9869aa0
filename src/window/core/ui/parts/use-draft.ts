import { useRef, useState, type ChangeEvent, type FocusEvent, type KeyboardEvent } from 'react'
import { useBeforeLeaving } from './use-before-leaving.ts'

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * A text field whose value counts only when the user leaves it or presses Enter, since every change is written to a
 * note. A date that was picked with the pointer counts at once. Before the page closes, it waits for the promise that
 * `onDone` returns. `onDone` also gets the value with which the user began, since others may have changed it meanwhile.
 * If the promise returns false, the value was not saved, and stays in the field.
 */
export function useDraft(value: string, onDone: (text: string, read: string) => unknown) {
  const [typed, setTyped] = useState<string | null>(null)
  const read = useRef(value)
  const hasKeys = useRef(false)
  const typedInto = useRef<Field>(null)
  const finish = (field: Field, text: string | null) => {
    hasKeys.current = false
    setTyped(null)
    // A half-typed date has no value, but the field isn't empty either.
    if (text === null || text === value || field.validity.badInput) return
    const saving = onDone(text, read.current)
    if (saving instanceof Promise) void saving.then((isSaved) => isSaved === false && setTyped((now) => now ?? text))
    return saving
  }
  useBeforeLeaving(typed !== null, () => finish(typedInto.current!, typed))
  return {
    value: typed ?? value,
    onChange({ target }: ChangeEvent<Field>) {
      typedInto.current = target
      if (typed === null) read.current = value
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
    onBlur: ({ target }: FocusEvent<Field>) => void finish(target, typed),
  }
}
