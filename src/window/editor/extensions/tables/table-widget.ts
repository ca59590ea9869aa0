import { WidgetType, type EditorView } from '@codemirror/view'
import { canonicalCalloutType } from '../callouts/callout-types.ts'
import type { OpenCallout } from '../live-preview/index.ts'
import { isModClick } from '../links-and-menus/pointer.ts'
import { cellOf, editCells, focusCell, placeOf, tableStart } from './cell-editing.ts'
import { addTableButtons } from './table-buttons.ts'
import { DrawnGrid, gridOf, keepGrid, rowHeight, type TableGrid } from './table-grid.ts'
import { parseTableLines, tableColumnCount } from './table-model.ts'
import './tables.css'

export interface TableSource {
  /** From the start of the header line to the end of the last one. */
  text: string
  /** What stands before each line's row. */
  prefixes: readonly string[]
  readOnly: boolean
  /** The innermost one that holds the table. */
  callout: OpenCallout | null
}

const surroundings = 40

/** A table as a grid whose cells can be written in. The note's text is parsed only for a table that comes into view. */
export class TableWidget extends WidgetType {
  readonly source: TableSource
  /** Shared with the widgets that follow after edits: the editor must know how high a table is before it draws it. */
  readonly drawn: { height: number }
  #grid: TableGrid | undefined

  constructor(source: TableSource, previous?: TableWidget) {
    super()
    this.source = source
    this.drawn = previous?.drawn ?? { height: 0 }
  }

  get grid(): TableGrid {
    if (this.#grid) return this.#grid
    const { text, prefixes, readOnly } = this.source
    const content = parseTableLines(text.split('\n').map((line, index) => line.slice(prefixes[index]!.length)))
    const columnCount = readOnly ? content.alignments.length : tableColumnCount(content)
    return (this.#grid = { ...content, columnCount, readOnly })
  }

  override eq({ source }: TableWidget) {
    const { text, prefixes, readOnly, callout } = this.source
    return (
      source.text === text &&
      source.readOnly === readOnly &&
      source.callout?.type === callout?.type &&
      source.callout?.depth === callout?.depth &&
      source.prefixes.every((prefix, index) => prefix === prefixes[index])
    )
  }

  override get estimatedHeight() {
    return this.drawn.height || this.source.prefixes.length * rowHeight + surroundings
  }

  override toDOM(view: EditorView) {
    const container = document.createElement('div')
    const frame = document.createElement('div')
    frame.className = 'cm-table-frame'
    const table = document.createElement('table')
    table.className = 'cm-md-table cm-table-editable'
    table.spellcheck = false
    frame.append(table)
    container.append(frame)
    keepGrid(container, new DrawnGrid(table, view, this.grid))
    addTableButtons(container, view)
    editCells(container, view)
    container.addEventListener('load', () => view.requestMeasure(), true)
    this.#finish(container, view)
    return container
  }

  override updateDOM(container: HTMLElement, view: EditorView) {
    const active = container.contains(document.activeElement) ? cellOf(document.activeElement) : null
    gridOf(container).update(this.grid)
    if (active && !active.isConnected) {
      const { row, column } = placeOf(active)
      queueMicrotask(() => {
        if (document.activeElement === document.body) focusCell(view, tableStart(view, container), row, column)
      })
    }
    this.#finish(container, view)
    return true
  }

  #finish(container: HTMLElement, view: EditorView) {
    const { readOnly, callout } = this.source
    container.className = 'cm-table-container'
    if (callout) {
      container.classList.add(
        'cm-callout-line',
        'cm-callout-line-body',
        `cm-callout-line-${canonicalCalloutType(callout.type)}`,
      )
      container.dataset.calloutDepth = String(callout.depth)
    } else delete container.dataset.calloutDepth
    for (const button of container.querySelectorAll('button')) button.disabled = readOnly
    view.requestMeasure({
      key: container,
      read: () => {
        this.drawn.height = container.offsetHeight
      },
    })
  }

  override destroy(container: HTMLElement) {
    gridOf(container).destroy()
  }

  /** The menu is the editor's, and so are links that are followed instead of written in. */
  override ignoreEvent(event: Event) {
    if (event.type === 'contextmenu') return false
    if (!(event instanceof MouseEvent && event.target instanceof Element)) return true
    const isPress = event.type === 'click' || (event.type === 'mousedown' && event.button === 1)
    const isFollowed = this.source.readOnly || isModClick(event) || event.button === 1
    return !(isPress && isFollowed && event.target.closest('.cm-wikilink'))
  }

  /** Returns the position of the match's row, so that a search scrolls to it. */
  override coordsAt(container: HTMLElement, position: number) {
    const line = this.source.text.slice(0, position).split('\n').length - 1
    const { top, bottom, left, right } = gridOf(container).rowRect(Math.max(0, line - 1))
    const side = position < this.source.text.length ? left : right
    return { top, bottom, left: side, right: side }
  }
}
