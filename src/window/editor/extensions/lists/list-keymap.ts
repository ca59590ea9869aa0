import { acceptCompletion } from '@codemirror/autocomplete'
import { Prec, type Extension } from '@codemirror/state'
import { keymap, type Command, type KeyBinding } from '@codemirror/view'
import { cycleTaskCheckbox } from './cycle-task-checkbox.ts'
import {
  continueListOnEnter,
  exitEmptyItemLine,
  exitEmptyQuoteLine,
  newlineKeepingIndent,
  newlineUnderList,
  softBreakInListItem,
} from './enter-commands.ts'
import { indentListItem, isCompleting, outdentListItem, shiftLineIndent, smartHome } from './indent-commands.ts'

const firstOf =
  (...commands: Command[]): Command =>
  (view) =>
    commands.some((command) => command(view))

/** With the popup open, the key chooses from it and does nothing else. */
const completion: Command = (view) => acceptCompletion(view) || isCompleting(view)
const indentLine: Command = (view) => shiftLineIndent(view, 1)
const outdentLine: Command = (view) => shiftLineIndent(view, -1)

export function listKeymap({ smartIndentList = true } = {}): Extension {
  const smartEnter = firstOf(completion, exitEmptyQuoteLine, continueListOnEnter, exitEmptyItemLine, newlineUnderList)
  const enter: KeyBinding = smartIndentList
    ? { key: 'Enter', run: smartEnter, shift: softBreakInListItem }
    : { key: 'Enter', run: firstOf(completion, newlineKeepingIndent), shift: newlineKeepingIndent }
  const tab: KeyBinding = smartIndentList
    ? { key: 'Tab', run: firstOf(completion, indentListItem, indentLine), shift: firstOf(outdentListItem, outdentLine) }
    : { key: 'Tab', run: firstOf(completion, indentLine), shift: outdentLine }
  const home: KeyBinding = { key: 'Home', run: (view) => smartHome(view), shift: (view) => smartHome(view, true) }
  const cycle = ['Ctrl-Shift-Space', 'Mod-Shift-Space', 'Ctrl-Space'].map((key) => ({ key, run: cycleTaskCheckbox }))
  return [Prec.highest(keymap.of([enter])), Prec.high(keymap.of([tab, home, ...cycle]))]
}
