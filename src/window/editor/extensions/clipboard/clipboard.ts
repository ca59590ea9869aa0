import type { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { loadedHtmlConverter, loadHtmlConverter } from '#core/markdown/index.ts'
import { strictLineBreaksFacet } from '../live-preview/index.ts'
import { isCursorInCode } from '../setup/code-position.ts'
import { htmlToMarkdown } from './html-to-markdown.ts'

/** Says that the text was copied as whole lines. */
export const LINEWISE_CLIPBOARD_TYPE = 'application/x-yorv-linewise'

/** Making HTML of more would be felt. */
const longestHtmlCopy = 1_000_000

export interface ClipboardOptions {
  /** Whether pasted HTML becomes Markdown; true when left out. */
  autoConvertHtml?: boolean | (() => boolean)
}

const isSingleUrl = (text: string) => /^https?:\/\/\S+$/i.test(text.trim())

/** Code editors copy each line as a block of its own. As Markdown it would lose its indentation and gain backslashes. */
const isCode = (html: string) => /<(?:div|span)\b[^>]*\bwhite-space:\s*pre\s*[;"']/i.test(html.slice(0, 1000))

/** Each line that holds a cursor, once. */
const cursorLines = ({ doc, selection }: EditorState) =>
  [...new Set(selection.ranges.map(({ head }) => doc.lineAt(head).number))].map((number) => doc.line(number))

const hasOnlyCursors = ({ selection }: EditorState) => selection.ranges.every((range) => range.empty)

function pasteAsMarkdown(
  event: ClipboardEvent,
  view: EditorView,
  { autoConvertHtml = true }: ClipboardOptions,
): boolean {
  const { state } = view
  const data = event.clipboardData
  if (event.defaultPrevented || state.readOnly || !data) return false
  if (data.files.length || [...data.items].some(({ type }) => type.startsWith('image/'))) return false
  const plain = data.getData('text/plain')
  if (isSingleUrl(plain)) return false
  const markdown = data.getData('text/markdown')

  if (data.getData(LINEWISE_CLIPBOARD_TYPE) && hasOnlyCursors(state)) {
    const insert = state.toText(`${markdown || plain}\n`)
    const changes = cursorLines(state).map(({ from }) => ({ from, insert }))
    view.dispatch({ changes, userEvent: 'input.paste', scrollIntoView: true })
    return true
  }

  let text = markdown
  if (!text) {
    const converts = typeof autoConvertHtml === 'function' ? autoConvertHtml() : autoConvertHtml
    if (!converts || isCursorInCode(view)) return false
    const html = data.getData('text/html')
    if (plain && isCode(html)) return false
    text = html && htmlToMarkdown(html)
  }
  if (!text) return false
  view.dispatch(state.replaceSelection(state.toText(text)), { userEvent: 'input.paste', scrollIntoView: true })
  return true
}

function copyAsMarkdown(event: ClipboardEvent, view: EditorView): boolean {
  const { state } = view
  const data = event.clipboardData
  if (event.defaultPrevented || !data) return false
  const linewise = hasOnlyCursors(state)
  const ranges = linewise ? cursorLines(state) : state.selection.ranges.filter((range) => !range.empty)
  const text = ranges.map(({ from, to }) => state.sliceDoc(from, to)).join(state.lineBreak)
  data.clearData()
  data.setData('text/plain', text)
  data.setData('text/markdown', text)
  if (linewise) data.setData(LINEWISE_CLIPBOARD_TYPE, '1')
  const converter = loadedHtmlConverter()
  if (converter && text.length <= longestHtmlCopy) {
    const html = converter.markdownToHtml(text, { strictLineBreaks: state.facet(strictLineBreaksFacet) })
    data.setData('text/html', converter.sanitizeCopiedHtml(html))
  }
  if (event.type === 'cut' && !state.readOnly) {
    const changes = ranges.map(({ from, to }) => ({ from, to: linewise ? Math.min(to + 1, state.doc.length) : to }))
    view.dispatch({ changes, userEvent: 'delete.cut', scrollIntoView: true })
  }
  return true
}

/** A text keeps its Markdown on its way between notes, and comes from elsewhere as Markdown. */
export const clipboardExtension = (options: ClipboardOptions = {}) =>
  EditorView.domEventHandlers({
    paste: (event, view) => pasteAsMarkdown(event, view, options),
    // The clipboard is filled within its event, so the converter has to be there before.
    focus: () => void requestIdleCallback(() => void loadHtmlConverter()),
    copy: copyAsMarkdown,
    cut: copyAsMarkdown,
  })
