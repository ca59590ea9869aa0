import { WidgetType, type EditorView } from '@codemirror/view'
import { analyzeBlocks, isForControl } from '../live-preview/index.ts'
import { linkResolver, markWikilinks } from '../links-and-menus/link-resolver.ts'
import { renderTableCellHtml } from '../tables/cell-html.ts'
import { toggleCalloutFold } from './callout-folds.ts'
import { calloutIcon, calloutTitle, canonicalCalloutType } from './callout-types.ts'

export interface CalloutFold {
  fold: '+' | '-' | null
  collapsed: boolean
}

function showFold(button: HTMLElement, collapsed: boolean) {
  button.textContent = collapsed ? '▸' : '▾'
  button.ariaExpanded = String(!collapsed)
  button.ariaLabel = collapsed ? 'Expand callout' : 'Collapse callout'
}

export class CalloutHeaderWidget extends WidgetType {
  readonly type: string
  readonly title: string | null
  readonly fold: CalloutFold

  constructor(type: string, title: string | null, fold: CalloutFold) {
    super()
    this.type = type
    this.title = title
    this.fold = fold
  }

  override eq({ type, title, fold }: CalloutHeaderWidget) {
    const isSameFold = fold.fold === this.fold.fold && fold.collapsed === this.fold.collapsed
    return type === this.type && title === this.title && isSameFold
  }

  override toDOM(view: EditorView) {
    const header = document.createElement('span')
    header.className = `cm-callout-header cm-callout-${canonicalCalloutType(this.type)}`
    header.innerHTML = calloutIcon(this.type)
    const label = document.createElement('span')
    label.className = 'cm-callout-label'
    if (this.title) {
      label.innerHTML = renderTableCellHtml(this.title)
      markWikilinks(label, view.state.facet(linkResolver))
    } else label.textContent = calloutTitle(this.type)
    header.append(label)
    if (this.fold.fold) header.prepend(this.#foldButton(view))
    return header
  }

  #foldButton(view: EditorView) {
    const button = document.createElement('button')
    button.type = 'button'
    button.className = 'cm-heading-fold-marker cm-callout-fold-button'
    showFold(button, this.fold.collapsed)
    button.addEventListener('mousedown', (event) => event.preventDefault())
    button.addEventListener('click', (event) => {
      event.preventDefault()
      event.stopPropagation()
      const { from } = view.state.doc.lineAt(view.posAtDOM(button))
      const collapsed = button.ariaExpanded === 'true'
      // A cursor in the body has to leave it. Any other stays: on the header it would turn the header into source.
      const callout = analyzeBlocks(view.state.doc).callouts.find((other) => other.from === from)
      const isInside = view.state.selection.ranges.some(
        (range) => callout && range.to > callout.headerTo && range.from <= callout.to,
      )
      const selection = collapsed && isInside ? { anchor: from } : undefined
      view.dispatch({ effects: toggleCalloutFold.of({ from, collapsed }), selection })
      showFold(button, collapsed)
    })
    return button
  }

  override ignoreEvent(event: Event) {
    return isForControl(event)
  }
}
