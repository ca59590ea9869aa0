import { undoInTexts } from './undo-in-texts.ts'

undoInTexts()

/** Two texts, and elements without text that can have the focus. */
export default function TextsAndOthers() {
  return (
    <>
      <textarea aria-label="Note" />
      <input aria-label="Name" />
      <input type="checkbox" aria-label="Task" />
      <button type="button">Card</button>
    </>
  )
}
