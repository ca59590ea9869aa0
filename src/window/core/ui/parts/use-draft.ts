import {
  useRef,
  useState,
  type ChangeEvent,
  type Dispatch,
  type FocusEvent,
  type KeyboardEvent,
  type SetStateAction,
} from 'react'
import { useBeforeLeaving } from './use-before-leaving.ts'

type Field = HTMLInputElement | HTMLTextAreaElement

export interface TypedText {
  text: string
  /** The value with which the user began. */
  read: string
}

export type TypedState = [
  typed: TypedText | null,
  setTyped: Dispatch<SetStateAction<TypedText | null>>,
  /** Keeps a text that has left the field until it is saved. If the promise returns false, the text comes back. */
  hold?: (done: TypedText, saving: Promise<unknown>) => void,
]

/**
 * A text field whose value counts only when the user leaves it or presses Enter, since every change is written to a
 * note. A date that was picked with the pointer counts at once. Before the page closes, it waits for the promise that
 * `onDone` returns. `onDone` also gets the value with which the user began, since others may have changed it meanwhile.
 * If the promise returns false, the value was not saved, and stays in the field. Where somebody may write for long,
 * `kept` keeps what is typed over a crash.
 */
export function useDraft(value: string, onDone: (text: string, read: string) => unknown, kept?: TypedState) {
  const own = useState<TypedText | null>(null)
  const [typed, setTyped, hold]: TypedState = kept ?? own
  const [isBack] = useState(typed !== null && typed.text !== value)
  const hasKeys = useRef(false)
  const typedInto = useRef<Field>(null)
  const finish = (field: Field | null, done: TypedText | null) => {
    hasKeys.current = false
    setTyped(null)
    // A half-typed date has no value, but the field isn't empty either.
    if (!done || done.text === value || field?.validity.badInput) return
    const saving = onDone(done.text, done.read)
    if (!(saving instanceof Promise)) return saving
    if (hold) hold(done, saving)
    else void saving.then((isSaved) => isSaved === false && setTyped((now) => now ?? done))
    return saving
  }
  useBeforeLeaving(typed !== null, () => finish(typedInto.current, typed))
  return {
    value: typed?.text ?? value,
    // What has come back is saved like any other text when the user leaves the field.
    'data-first': isBack || undefined,
    onChange({ target }: ChangeEvent<Field>) {
      typedInto.current = target
      const next = { text: target.value, read: typed ? typed.read : value }
      const isPicked = /date|time/.test(target.type) && !hasKeys.current
      if (isPicked) finish(target, next)
      else setTyped(next)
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
