import { Prec, type Extension } from '@codemirror/state'
import { keymap, type Command, type KeyBinding } from '@codemirror/view'
import { newlineKeepingIndent } from '../setup/indentation.ts'
import { dropPendingPairs } from '../setup/pending-pairs.ts'
import { cycleTaskCheckbox } from './cycle-task-checkbox.ts'
import {
  continueListOnEnter,
  exitEmptyItemLine,
  exitEmptyQuoteLine,
  newlineUnderList,
  softBreakInListItem,
} from './enter-commands.ts'
import { indentListItem, outdentListItem, shiftSelectedLines, smartHome } from './indent-commands.ts'

const firstOf =
  (...commands: Command[]): Command =>
  (view) =>
    commands.some((command) => command(view))

const indentLine: Command = (view) => shiftSelectedLines(view, 1)
const outdentLine: Command = (view) => shiftSelectedLines(view, -1)

export function listKeymap({ smartIndentList = true } = {}): Extension {
  const smartEnter = firstOf(
    dropPendingPairs,
    exitEmptyQuoteLine,
    continueListOnEnter,
    exitEmptyItemLine,
    newlineUnderList,
  )
  const keepIndent = firstOf(dropPendingPairs, newlineKeepingIndent)
  const enter: KeyBinding = smartIndentList
    ? { key: 'Enter', run: smartEnter, shift: firstOf(dropPendingPairs, softBreakInListItem) }
    : { key: 'Enter', run: keepIndent, shift: keepIndent }
  const tab: KeyBinding = smartIndentList
    ? { key: 'Tab', run: firstOf(indentListItem, indentLine), shift: firstOf(outdentListItem, outdentLine) }
    : { key: 'Tab', run: indentLine, shift: outdentLine }
  const home: KeyBinding = { key: 'Home', run: (view) => smartHome(view), shift: (view) => smartHome(view, true) }
  const cycle = ['Ctrl-Shift-Space', 'Mod-Shift-Space', 'Ctrl-Space'].map((key) => ({ key, run: cycleTaskCheckbox }))
  return [Prec.highest(keymap.of([enter])), Prec.high(keymap.of([tab, home, ...cycle]))]
}
