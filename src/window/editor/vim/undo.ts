import { invertedEffects, isolateHistory, redo, undo } from '@codemirror/commands'
import { EditorState, StateEffect, Transaction, type Extension } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'
import { CodeMirror, getCM, Vim } from '@replit/codemirror-vim'

/** Whether a change begins what one "u" takes back, or belongs to the change before. */
const beginsCommand = StateEffect.define<boolean>()

/** Whether the user has changed the note without the editor, as by ticking a task in a list. */
const isFromScreen = (transaction: Transaction) =>
  transaction.annotation(Transaction.remote) === true && transaction.annotation(Transaction.addToHistory) !== false

function belongsToLast(transaction: Transaction | undefined) {
  const marks = transaction?.effects.filter((effect) => effect.is(beginsCommand)) ?? []
  return marks.length > 0 && marks.every(({ value }) => !value)
}

/** The vim layer takes back a few words, as Ctrl+Z does. "u" takes back a command with all that was typed after it. */
export function undoWholeCommands() {
  const next = (cm: CodeMirror, step: typeof undo) => {
    let found: Transaction | undefined
    step({ state: cm.cm6.state, dispatch: (transaction) => void (found = transaction) })
    return found
  }
  const { commands } = CodeMirror
  const [undoStep, redoStep] = [commands.undo, commands.redo]
  commands.undo = (cm: CodeMirror) => {
    for (let goesOn = true; goesOn;) {
      goesOn = belongsToLast(next(cm, undo))
      undoStep(cm)
    }
  }
  commands.redo = (cm: CodeMirror) => {
    do redoStep(cm)
    while (belongsToLast(next(cm, redo)))
  }
  Vim.defineEx('undo', 'u', commands.undo)
  Vim.defineEx('redo', 'red', commands.redo)
}

/** Notes where commands begin. As in Vim, whoever moves the cursor in insert mode begins anew. */
export function commandSteps(): Extension {
  let isWriting = false
  let isInCommand = () => false
  return [
    invertedEffects.of(({ effects }) => effects.filter((effect) => effect.is(beginsCommand))),
    EditorState.transactionExtender.of((transaction) => {
      if (!transaction.docChanged || transaction.isUserEvent('undo') || transaction.isUserEvent('redo')) return null
      const begins = isFromScreen(transaction) || (!isWriting && !isInCommand())
      return { effects: beginsCommand.of(begins), annotations: begins ? isolateHistory.of('before') : [] }
    }),
    ViewPlugin.define((view) => {
      const cm = getCM(view)
      isInCommand = () => cm?.curOp?.isVimOp === true && cm.curOp.lastChange !== undefined
      cm?.on('vim-mode-change', ({ mode }: { mode: string }) => {
        // "o" and "cc" have changed the text before.
        isWriting = mode === 'insert' && isInCommand()
      })
      return {
        update({ transactions, selectionSet, focusChanged }) {
          const isOwn = (one: Transaction) => one.docChanged && one.annotation(Transaction.addToHistory) !== false
          // A typed closing sign only moves the cursor if the sign is already there.
          const isTyped = transactions.some((one) => isOwn(one) || one.isUserEvent('input'))
          if (transactions.some(isFromScreen)) isWriting = false
          else if (isTyped) isWriting ||= cm?.state.vim?.insertMode === true
          else if ((selectionSet || focusChanged) && !cm?.curOp?.isVimOp) isWriting = false
        },
      }
    }),
  ]
}
