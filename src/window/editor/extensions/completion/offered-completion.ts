import type { Completion } from '@codemirror/autocomplete'

export interface OfferedCompletion extends Completion {
  /**
   * The key that accepts the entry even if the user has not selected it. Tab also accepts what Enter does. Without such
   * a key, both keys work on the text, since users who type without looking expect to find what they typed.
   */
  takenBy?: 'Enter' | 'Tab'
  /** Enter takes it only after it has been in sight for a moment: who types on without a look means the text. */
  isGuess?: boolean
}
