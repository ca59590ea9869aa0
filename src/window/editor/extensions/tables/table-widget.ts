import { WidgetType, type EditorView } from '@codemirror/view'
import { canonicalCalloutType } from '../callouts/callout-types.ts'
import type { OpenCallout } from '../live-preview/index.ts'
import { isModClick } from '../links-and-menus/pointer.ts'
import { editCells } from './cell-editing.ts'
import { followCell, followIntoText } from './follow-cell.ts'
import { addTableButtons } from './table-buttons.ts'
import { DrawnGrid, gridOf, keepGrid, rowHeight, type TableGrid } from './table-grid.ts'
import { parseTableLines, tableCellAtOffset, tableColumnCount } from './table-model.ts'
import './tables.css'

export interface TableSource {
  /** The table's lines, from the start of the header. */
  text: string
  /** The text before the row in each line, such as quote marks. */
  prefixes: readonly string[]
  readOnly: boolean
  /** The innermost callout around the table. */
  callout: OpenCallout | null
}

const surroundings = 40

/** Shows a table as a grid with editable cells. The table's text is only parsed once the table comes into view. */
export class TableWidget extends WidgetType {
  readonly source: TableSource
  /** Widgets for later versions of the table share this object, since the editor needs the height before drawing. */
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
    followCell(container, view, () => gridOf(container).update(this.grid))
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
    followIntoText(container)
    gridOf(container).destroy()
  }

  /** Leaves the context menu, and clicks that follow a link, to the editor. The table handles all other events. */
  override ignoreEvent(event: Event) {
    if (event.type === 'contextmenu') return false
    if (!(event instanceof MouseEvent && event.target instanceof Element)) return true
    const isPress = event.type === 'click' || (event.type === 'mousedown' && event.button === 1)
    const isFollowed = this.source.readOnly || isModClick(event) || event.button === 1
    return !(isPress && isFollowed && event.target.closest('.cm-wikilink'))
  }

  /** Returns where a position in the text stands in the grid: for the cursor of Vim mode, and for a search that scrolls. */
  override coordsAt(container: HTMLElement, position: number) {
    const lines = this.source.text.slice(0, position).split('\n')
    const index = lines.length - 1
    const row = Math.max(0, index - 1)
    const prefix = this.source.prefixes[index]!.length
    const line = this.source.text.split('\n', index + 1)[index]!.slice(prefix)
    const { column, offset } = tableCellAtOffset(line, Math.max(0, lines[index]!.length - prefix))
    return gridOf(container).placeInCell(row, column, offset)
  }
}
