import { ViewPlugin } from '@codemirror/view'
import { CodeMirror, getCM, Vim } from '@replit/codemirror-vim'
import type { Place } from './lines.ts'

/**
 * The vim layer takes the changes of Escape for those of the user. It then forgets that whole lines or a block were
 * selected, so that "gv" selects a part of them, and "u" takes back only a part of "3o".
 */
export function escapeAsCommand() {
  const { multiSelectHandleKey } = Vim
  Vim.multiSelectHandleKey = (cm, key, origin) => {
    const handle = () => multiSelectHandleKey(cm, key, origin)
    if (key !== '<Esc>') return handle()
    return cm.operation(() => {
      if (cm.curOp) cm.curOp.isVimOp = true
      return handle()
    })
  }
}

/**
 * The vim layer selects the halves of letters such as "😀" one by one, so that "d" would leave one of them or take the next
 * letter, too. It goes on with the same objects, so they are changed here.
 */
export function selectWholeLetters() {
  const { setSelections } = CodeMirror.prototype
  CodeMirror.prototype.setSelections = function (ranges, primary) {
    const isWithinLetter = ({ line, ch }: Place) =>
      /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(this.getLine(line).slice(Math.max(0, ch - 1), ch + 1))
    const { vim } = this.state
    for (const place of vim?.visualMode ? [vim.sel.anchor, vim.sel.head] : []) if (isWithinLetter(place)) place.ch--
    for (const { anchor, head } of ranges) {
      const isForward = anchor.line < head.line || (anchor.line === head.line && anchor.ch <= head.ch)
      const [start, end] = isForward ? [anchor, head] : [head, anchor]
      if (isWithinLetter(start)) start.ch--
      if (isWithinLetter(end)) end.ch++
    }
    setSelections.call(this, ranges, primary)
  }
}

/** The vim layer notes selected lines by their numbers, so a change from outside would let "d" take other ones. */
export const followChanges = ViewPlugin.define((view) => ({
  update({ docChanged, selectionSet, changes, startState, state }) {
    const cm = getCM(view)
    const vim = cm?.state.vim
    // If the selection was set, too, the layer has already read it.
    if (!docChanged || selectionSet || !vim?.visualMode || cm?.curOp?.isVimOp) return
    for (const place of [vim.sel.anchor, vim.sel.head]) {
      const { from, length } = startState.doc.line(Math.min(place.line + 1, startState.doc.lines))
      const at = changes.mapPos(from + Math.min(place.ch, length), 1)
      const line = state.doc.lineAt(at)
      Object.assign(place, { line: line.number - 1, ch: at - line.from })
    }
  },
}))
