import { isolateHistory } from '@codemirror/commands'
import { Transaction, type Annotation } from '@codemirror/state'
import type { ChangeOrigin } from './note-session-ports.ts'

/** For an editor that takes a change from elsewhere. What the user did on another screen is a step of its own. */
export const followedChange = (origin: ChangeOrigin): Annotation<unknown>[] => [
  Transaction.remote.of(true),
  origin === 'screen' ? isolateHistory.of('full') : Transaction.addToHistory.of(false),
]
