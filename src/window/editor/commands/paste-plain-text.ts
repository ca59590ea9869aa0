import { Prec, type Extension } from '@codemirror/state'
import { keymap, type EditorView } from '@codemirror/view'
import { readClipboard } from '#core/platform/index.ts'

async function paste(view: EditorView): Promise<void> {
  const text = await readClipboard()
  const { state } = view
  // An empty text, such as when a picture was copied, would only delete what is selected.
  if (!text || state.readOnly) return
  view.dispatch(state.replaceSelection(text), {
    scrollIntoView: true,
    userEvent: 'input.paste',
  })
}

export const pastePlainText: Extension = Prec.highest(
  keymap.of([
    {
      key: 'Mod-Shift-v',
      run(view) {
        void paste(view)
        return true
      },
    },
  ]),
)
