import { undoInTexts } from './undo-in-texts.ts'

undoInTexts()

/** Two texts, a password, and elements without text that can have the focus. */
export default function TextsAndOthers() {
  return (
    <>
      <textarea aria-label="Note" />
      <input aria-label="Name" />
      <input type="password" aria-label="Password" />
      <input type="checkbox" aria-label="Task" />
      <button type="button">Card</button>
    </>
  )
}
