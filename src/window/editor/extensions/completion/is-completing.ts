import { completionStatus } from '@codemirror/autocomplete'
import type { EditorView } from '@codemirror/view'

/** Whether a list is offered, which has the keys to itself. */
export const isCompleting = (view: EditorView): boolean =>
  completionStatus(view.state) === 'active' || view.dom.querySelector('.cm-tooltip-autocomplete') !== null
