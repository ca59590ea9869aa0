import { syntaxTree } from '@codemirror/language'
import type { EditorState, Range } from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, WidgetType, type DecorationSet, type ViewUpdate } from '@codemirror/view'

const hidden = Decoration.replace({})
const line = (name: string) => Decoration.line({ class: name })
const lines = {
  code: line('cm-code-line'),
  codeStart: line('cm-code-line cm-code-start'),
  codeEnd: line('cm-code-line cm-code-end'),
  quote: line('cm-quote-line'),
  table: line('cm-table-line'),
  task: line('cm-task-line'),
  done: line('cm-task-line cm-task-done'),
  heading: [1, 2, 3, 4, 5, 6].map((level) => line(`cm-heading cm-heading-${level}`)),
}
const wikilink = Decoration.mark({ class: 'cm-wikilink' })
const hashtag = Decoration.mark({ class: 'cm-md-tag' })

class TaskBox extends WidgetType {
  readonly done: boolean
  constructor(done: boolean) {
    super()
    this.done = done
  }
  override eq(other: TaskBox) {
    return other.done === this.done
  }
  toDOM(view: EditorView) {
    const box = document.createElement('input')
    box.type = 'checkbox'
    box.className = 'checkbox cm-task-checkbox'
    box.checked = this.done
    box.ariaLabel = this.done ? 'Completed task' : 'Incomplete task'
    box.onmousedown = (event) => event.preventDefault()
    box.onclick = (event) => {
      event.preventDefault()
      const at = view.posAtDOM(box)
      view.dispatch({ changes: { from: at + 1, to: at + 2, insert: this.done ? ' ' : 'x' }, userEvent: 'input' })
    }
    return box
  }
  override ignoreEvent() {
    return true
  }
}

const quietMarks = new Set(['EmphasisMark', 'StrikethroughMark', 'CodeMark', 'LinkMark', 'URL', 'LinkTitle'])
const links = /\[\[([^\]|\n]+)(\|[^\]\n]+)?\]\]|(?<![\p{L}\p{N}/#&])#[\p{L}][\p{L}\p{N}_/-]*/gu

/** Is the cursor, or a part of the selection, here? Then the marks show, so that they can be written. */
const isTouched = (state: EditorState, from: number, to: number) =>
  state.selection.ranges.some((range) => range.from <= to && range.to >= from)

function build(view: EditorView, awake: boolean): DecorationSet {
  const { state } = view
  const touched: typeof isTouched = (...range) => awake && isTouched(...range)
  const found: Range<Decoration>[] = []
  const eachLine = (from: number, to: number, decorate: (at: number, isFirst: boolean, isLast: boolean) => void) => {
    const last = state.doc.lineAt(Math.min(to, state.doc.length)).number
    const first = state.doc.lineAt(from).number
    for (let number = first; number <= last; number++) decorate(state.doc.line(number).from, number === first, number === last)
  }

  for (const part of view.visibleRanges) {
    const plain: [number, number][] = []
    syntaxTree(state).iterate({
      from: part.from,
      to: part.to,
      enter(node) {
        const { name, from, to } = node
        if (name === 'FencedCode' || name === 'CodeBlock' || name === 'HTMLBlock') plain.push([from, to])
        if (name === 'FencedCode') {
          const block = Math.max(from, part.from)
          eachLine(block, Math.min(to, part.to), (at, isFirst, isLast) => {
            const starts = isFirst && block === from
            found.push((starts ? lines.codeStart : isLast && to <= part.to ? lines.codeEnd : lines.code).range(at))
          })
        } else if (name === 'Table') {
          eachLine(Math.max(from, part.from), Math.min(to, part.to), (at) => found.push(lines.table.range(at)))
        } else if (name === 'Blockquote') {
          eachLine(Math.max(from, part.from), Math.min(to, part.to), (at) => found.push(lines.quote.range(at)))
        } else if (name === 'InlineCode') {
          plain.push([from, to])
          found.push(Decoration.mark({ class: 'cm-md-code' }).range(from, to))
        } else if (name.startsWith('ATXHeading')) {
          found.push(lines.heading[Number(name.slice(-1)) - 1]!.range(state.doc.lineAt(from).from))
        } else if (name === 'HeaderMark' && node.node.parent?.name.startsWith('ATX')) {
          const row = state.doc.lineAt(from)
          const end = from === row.from ? Math.min(to + 1, row.to) : to
          if (!touched(state, row.from, row.to) && end > from) found.push(hidden.range(from, end))
        } else if (name === 'QuoteMark') {
          const row = state.doc.lineAt(from)
          const end = state.sliceDoc(to, to + 1) === ' ' ? to + 1 : to
          if (!touched(state, row.from, row.to)) found.push(hidden.range(from, end))
        } else if (name === 'TaskMarker') {
          const row = state.doc.lineAt(from)
          const done = /x/i.test(state.sliceDoc(from, to))
          found.push((done ? lines.done : lines.task).range(row.from))
          const list = node.node.parent?.parent?.getChild('ListMark')
          if (touched(state, row.from, to)) return
          if (list) found.push(hidden.range(list.from, from))
          const end = state.sliceDoc(to, to + 1) === ' ' ? to + 1 : to
          found.push(Decoration.replace({ widget: new TaskBox(done) }).range(from, end))
        } else if (quietMarks.has(name)) {
          const whole = node.node.parent
          if (!whole || whole.name === 'Image' || whole.name === 'Autolink') return
          if (whole.name === 'Paragraph' || whole.name === 'LinkReference') return
          if (whole.name === 'Link' && !whole.getChild('URL')) return
          if (!touched(state, whole.from, whole.to) && to > from && state.doc.lineAt(from).to >= to) found.push(hidden.range(from, to))
        }
      },
    })
    const text = state.sliceDoc(part.from, part.to)
    for (const match of text.matchAll(links)) {
      const from = part.from + match.index
      const to = from + match[0].length
      if (plain.some(([start, end]) => from < end && to > start)) continue
      if (match[0].startsWith('#')) found.push(hashtag.range(from, to))
      else {
        const start = match[2] ? to - match[2].length - 1 : from + 2
        found.push(wikilink.range(start, to - 2))
        if (!touched(state, from, to)) found.push(hidden.range(from, start), hidden.range(to - 2, to))
      }
    }
  }
  return Decoration.set(found, true)
}

/** Markdown reads like a page: marks step back until the cursor comes near. Works on the visible text only. */
export const quietMarksExtension = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet
    /** A note opens as a clean page, although its cursor already stands in the title. */
    awake = false
    constructor(view: EditorView) {
      this.decorations = build(view, false)
    }
    update(update: ViewUpdate) {
      const parsed = syntaxTree(update.startState) !== syntaxTree(update.state)
      if (update.docChanged || update.selectionSet) this.awake = true
      if (update.docChanged || update.selectionSet || update.viewportChanged || parsed) this.decorations = build(update.view, this.awake)
    }
  },
  { decorations: (plugin) => plugin.decorations },
)
