import { CodeMirror } from '@replit/codemirror-vim'
import { hiddenPropertiesEnd } from '../extensions/folding/frontmatter-collapse.ts'

type Ranges = Parameters<CodeMirror['setSelections']>[0]

/** Cuts a range that reaches from the visible text up into hidden properties. */
function cutHidden(cm: CodeMirror, range: Ranges[number]) {
  const end = hiddenPropertiesEnd(cm.cm6.state)
  const places = [range.anchor, range.head]
  if (!end || places.every((place) => cm.indexFromPos(place) < end)) return
  for (const place of places) if (cm.indexFromPos(place) < end) Object.assign(place, cm.posFromIndex(end))
}

/**
 * Keeps commands such as "dgg" from changing properties that nobody sees. The vim layer selects what a command is about,
 * and goes on with the same objects, so they are changed here. ":%s" still reaches the properties.
 */
export function keepHiddenProperties() {
  const { replaceRange, setSelections } = CodeMirror.prototype
  Object.assign(CodeMirror.prototype, {
    setSelections(this: CodeMirror, ranges: Ranges, primary?: number) {
      const { vim } = this.state
      for (const range of vim?.visualMode ? [...ranges, vim.sel] : ranges) cutHidden(this, range)
      setSelections.call(this, ranges, primary)
    },
    replaceRange(this: CodeMirror, text: string, ...[from, to, source]: Tail<Parameters<typeof replaceRange>>) {
      const range = { anchor: { ...from }, head: { ...(to ?? from) } }
      // "dd" in the last line also deletes the line break before it.
      if (!text) cutHidden(this, range)
      replaceRange.call(this, text, range.anchor, range.head, source)
    },
  })
}

type Tail<List extends unknown[]> = List extends [unknown, ...infer Rest] ? Rest : never
