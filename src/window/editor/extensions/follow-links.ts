import { EditorView } from '@codemirror/view'

/** A click on a link opens it; with the cursor already inside, it is text to be written. */
export const followLinks = (open: (target: string, beside: boolean) => void) =>
  EditorView.domEventHandlers({
    mousedown(event, view) {
      const link = event.target instanceof Element ? event.target.closest('.cm-wikilink') : null
      if (!link || event.button !== 0) return false
      const at = view.posAtDOM(link)
      const row = view.state.doc.lineAt(at)
      const target = [...row.text.matchAll(/\[\[([^\]|\n]+)/g)].find((match) => row.from + match.index <= at && at <= row.from + match.index + match[0].length + link.textContent.length + 1)
      if (!target?.[1]) return false
      const cursor = view.state.selection.main.head
      const whole = row.from + target.index
      if (view.hasFocus && cursor >= whole && cursor <= at + link.textContent.length + 2) return false
      event.preventDefault()
      open(target[1], event.ctrlKey || event.metaKey)
      return true
    },
  })
