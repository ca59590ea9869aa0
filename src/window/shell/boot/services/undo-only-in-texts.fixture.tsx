import { undoOnlyInTexts } from './undo-only-in-texts.ts'

undoOnlyInTexts()

/** A text, and elements without text that can have the focus. */
export default function TextAndOthers() {
  return (
    <>
      <textarea aria-label="Note" />
      <input type="checkbox" aria-label="Task" />
      <button type="button">Card</button>
    </>
  )
}
