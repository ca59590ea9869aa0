import { EditorView } from '@codemirror/view'
import { PlainWidget, TextWidget } from '../live-preview/index.ts'
import { renderFragmentInto, showHtml } from '../math/markdown-fragment.ts'
import { mathFailure, showMath } from '../math/typeset-math.ts'

export class MathWidget extends TextWidget {
  readonly source: string
  readonly display: boolean
  constructor(source: string, display: boolean) {
    super()
    this.source = source
    this.display = display
  }
  override toDOM(view: EditorView) {
    const element = document.createElement(this.display ? 'div' : 'span')
    element.className = this.display ? 'cm-math cm-math-display' : 'cm-math'
    element.textContent = this.source
    showMath(element, this, view).catch(() => (element.title = mathFailure))
    return element
  }
}

export class InlineHtmlWidget extends TextWidget {
  readonly source: string
  readonly block: boolean
  /** Whether Markdown and formulas inside are drawn, too. */
  readonly previewMode: boolean
  constructor(source: string, block: boolean, previewMode: boolean) {
    super()
    this.source = source
    this.block = block
    this.previewMode = previewMode
  }
  override toDOM(view: EditorView) {
    const element = document.createElement(this.block ? 'div' : 'span')
    element.className = 'cm-markdown-html'
    if (/style|class/i.test(this.source)) element.classList.add('cm-styled-html')
    if (this.previewMode && !this.block) renderFragmentInto(element, this.source, true, view)
    else showHtml(element, this.source, view)
    element.addEventListener('load', () => view.requestMeasure(), true)
    return element
  }
}

export class FootnoteWidget extends PlainWidget {
  readonly number: number
  readonly content: string
  readonly definition: boolean
  constructor(number: number, content: string, definition: boolean) {
    super()
    this.number = number
    this.content = content
    this.definition = definition
  }
  override toDOM(view: EditorView) {
    if (!this.definition) {
      const reference = document.createElement('sup')
      reference.className = 'cm-footnote-reference'
      reference.textContent = `[${this.number}]`
      reference.title = this.content
      return reference
    }
    const element = document.createElement('div')
    element.className = 'cm-footnote-definition'
    const body = document.createElement('div')
    body.className = 'cm-footnote-body'
    renderFragmentInto(body, this.content, false, view)
    element.append(`${this.number}. `, body)
    return element
  }
}
