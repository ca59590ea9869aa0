import type { Completion } from '@codemirror/autocomplete'

export interface OfferedCompletion extends Completion {
  /**
   * The key that takes the entry although nobody has moved to it; what Enter takes, Tab takes, too. Without one the keys
   * mean the text: who writes without looking must find there what was typed.
   */
  takenBy?: 'Enter' | 'Tab'
  /** Enter takes it only after it has been in sight for a moment: who types on without a look means the text. */
  isGuess?: boolean
}
