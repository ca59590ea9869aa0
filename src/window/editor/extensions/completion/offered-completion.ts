import type { Completion } from '@codemirror/autocomplete'

export interface OfferedCompletion extends Completion {
  /**
   * The key that takes the entry although nobody has moved to it; what Enter takes, Tab takes, too. Without one the keys
   * mean the text: who writes without looking must find there what was typed.
   */
  takenBy?: 'Enter' | 'Tab'
}
