import { EditorState, Transaction, type Extension } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'
import { getCM } from '@replit/codemirror-vim'

/** Lets "u" take back the new line of "o" or the cut of "cc" with the first words that were typed after it. */
export function undoWithCommand(): Extension {
  let isFirstKey = false
  // The history joins what an input method composes with the step before.
  const joined = { annotations: Transaction.userEvent.of('input.type.compose') }
  return [
    EditorState.transactionFilter.of((transaction) =>
      isFirstKey && transaction.docChanged && transaction.isUserEvent('input.type')
        ? [joined, transaction]
        : transaction,
    ),
    ViewPlugin.define((view) => {
      const cm = getCM(view)
      cm?.on('vim-mode-change', ({ mode }: { mode: string }) => {
        isFirstKey = mode === 'insert' && cm.curOp?.lastChange !== undefined
      })
      return {
        update({ docChanged, selectionSet }) {
          if ((docChanged || selectionSet) && !cm?.curOp?.isVimOp) isFirstKey = false
        },
      }
    }),
  ]
}
