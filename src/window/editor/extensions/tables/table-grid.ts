import { EditorView } from '@codemirror/view'
import { linkResolver, markWikilinks } from '../links-and-menus/link-resolver.ts'
import { detectLineDirection } from '../setup/line-direction.ts'
import { placeInText, setCellText, shownText } from './cell-text.ts'
import { columnWidths, isNumeric } from './table-columns.ts'
import { padded, type TableAlignment, type TableContent } from './table-model.ts'

export interface TableGrid extends TableContent {
  columnCount: number
  readOnly: boolean
}

/** The browser takes longer to lay out a table with more rows, so longer tables are drawn in separate parts. */
const mostRowsInOnePart = 120
const rowsInPart = 40
export const rowHeight = 36

/** In pixels. Parts are drawn when they are this close to the visible page. */
const margin = 1500

type Side = TableAlignment | 'end'

interface Part {
  element: HTMLTableSectionElement
  size: number
  /** Whether the part has its rows yet. It gets them when it comes near the visible page. */
  isDrawn: boolean
}

const isSameRow = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((text, index) => text === b[index])

function setSide(cell: HTMLElement, side: Side) {
  if ((cell.dataset.align ?? null) === side) return
  if (side) cell.dataset.align = side
  else delete cell.dataset.align
}

/**
 * Stores the height of a part, which the browser lays out only near the visible page. With another height elsewhere,
 * the text below would jump.
 */
function keepHeight(part: HTMLElement) {
  // The value "none" makes the browser forget the height that it has stored before.
  Object.assign(part.style, { contentVisibility: 'visible', containIntrinsicSize: 'none' })
  part.style.containIntrinsicSize = `auto ${part.getBoundingClientRect().height}px`
  part.style.contentVisibility = ''
}

/** The rows and cells of one table in the page. */
export class DrawnGrid {
  readonly table: HTMLTableElement
  readonly #view: EditorView
  #content: TableGrid
  #parts: Part[] = []
  #numeric: boolean[] = []
  #observer: IntersectionObserver | undefined

  constructor(table: HTMLTableElement, view: EditorView, content: TableGrid) {
    this.table = table
    this.#view = view
    this.#content = content
    this.#drawAll()
  }

  #sideOf(column: number): Side {
    return this.#content.alignments[column] ?? (this.#numeric[column] ? 'end' : null)
  }

  #makeRow(index: number): HTMLTableRowElement {
    const { rows, columnCount, readOnly } = this.#content
    const row = document.createElement('tr')
    for (let column = 0; column < columnCount; column++) {
      const cell = document.createElement(index ? 'td' : 'th')
      cell.dataset.row = String(index)
      cell.dataset.col = String(column)
      if (!readOnly) cell.contentEditable = 'plaintext-only'
      setSide(cell, this.#sideOf(column))
      setCellText(cell, rows[index]![column] ?? '')
      row.append(cell)
    }
    this.#markLinks(row)
    return row
  }

  #markLinks(row: HTMLTableRowElement) {
    markWikilinks(row, this.#view.state.facet(linkResolver))
  }

  #drawAll() {
    const count = this.#content.rows.length - 1
    const isLong = count > mostRowsInOnePart
    this.#observer?.disconnect()
    this.#observer = isLong ? this.#watch() : undefined
    this.#parts = []
    this.#findNumbers()
    this.table.classList.toggle('cm-table-long', isLong)
    this.table.style.setProperty('--columns', isLong ? columnWidths(this.#content) : null)
    const head = document.createElement('thead')
    head.append(this.#makeRow(0))
    const size = isLong ? rowsInPart : count
    for (let start = 0; start === 0 || start < count; start += size || 1) {
      const part = { element: document.createElement('tbody'), size: Math.min(size, count - start), isDrawn: false }
      this.#parts.push(part)
      if (start === 0) this.#draw(part)
      else {
        const height = `${part.size * rowHeight}px`
        Object.assign(part.element.style, { minHeight: height, containIntrinsicSize: `auto ${height}` })
      }
      this.#observer?.observe(part.element)
    }
    this.table.replaceChildren(head, ...this.#parts.map(({ element }) => element))
    this.#setDirection()
  }

  /** Ends the observer, which would otherwise keep the whole table in memory. */
  destroy() {
    this.#observer?.disconnect()
  }

  #watch() {
    const draw = (entries: IntersectionObserverEntry[]) => {
      const keepCursor = this.#cursorBelow()
      for (const { isIntersecting, target } of entries) {
        const part = isIntersecting && this.#parts.find(({ element }) => element === target)
        if (!part) continue
        this.#observer?.unobserve(target)
        if (part.isDrawn) {
          keepHeight(part.element)
          continue
        }
        // The visible text must not move when the rows above it are higher than expected.
        const { top, height } = target.getBoundingClientRect()
        const isAbove = top < this.#view.scrollDOM.getBoundingClientRect().top
        this.#draw(part)
        if (keepCursor) this.#view.dispatch({ effects: keepCursor })
        else if (isAbove) this.#view.scrollDOM.scrollTop += target.getBoundingClientRect().height - height
      }
    }
    return new IntersectionObserver(draw, { root: this.#view.scrollDOM, rootMargin: `${margin}px 0px` })
  }

  /** Returns an effect that keeps the cursor at its height, or null if no cursor is visible below the table. */
  #cursorBelow() {
    const { scrollDOM, state } = this.#view
    const { head } = state.selection.main
    const cursor = this.#view.coordsAtPos(head)
    const page = scrollDOM.getBoundingClientRect()
    const isSeen = cursor && cursor.top >= page.top && cursor.bottom <= page.bottom
    if (!isSeen || cursor.top < this.table.getBoundingClientRect().bottom) return null
    return EditorView.scrollIntoView(head, { y: 'start', yMargin: cursor.top - page.top })
  }

  #startOf(part: Part): number {
    let start = 1
    for (const one of this.#parts) {
      if (one === part) break
      start += one.size
    }
    return start
  }

  #draw(part: Part) {
    if (part.isDrawn) return
    const start = this.#startOf(part)
    part.isDrawn = true
    part.element.style.minHeight = ''
    part.element.append(...Array.from({ length: part.size }, (_, index) => this.#makeRow(start + index)))
    if (this.#observer && part.element.isConnected) keepHeight(part.element)
  }

  /** Returns the part that contains a row, and the row's index in it. A row after the last belongs to the last part. */
  #partOf(row: number): { part: Part; offset: number } {
    let offset = row - 1
    for (const part of this.#parts) {
      if (offset < part.size || part === this.#parts.at(-1)) return { part, offset }
      offset -= part.size
    }
    throw new RangeError(`No row ${row}`)
  }

  /** The texts of all rows, as the note has them. */
  get texts(): readonly (readonly string[])[] {
    return this.#content.rows
  }

  get rowCount() {
    return this.#content.rows.length
  }

  /** Returns a row, and draws it first if necessary. */
  row(index: number): HTMLTableRowElement {
    if (index === 0) return this.table.tHead!.rows[0]!
    const { part, offset } = this.#partOf(index)
    this.#draw(part)
    return part.element.rows[offset]!
  }

  /** Returns the position of a row without drawing the row. */
  rowRect(index: number): DOMRect {
    if (index === 0) return this.row(0).getBoundingClientRect()
    const { part, offset } = this.#partOf(index)
    if (part.isDrawn) return part.element.rows[offset]!.getBoundingClientRect()
    const { x, y, width } = part.element.getBoundingClientRect()
    return new DOMRect(x, y + offset * rowHeight, width, rowHeight)
  }

  /** Returns the place of a character in a cell's text, or the edge of a row that is not drawn yet. */
  placeInCell(index: number, column: number, offset: number): Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'> {
    const { left, top, bottom } = this.rowRect(index)
    const isDrawn = index === 0 || this.#partOf(index).part.isDrawn
    const cells = isDrawn ? this.row(index).cells : []
    const cell = cells[Math.min(column, cells.length - 1)]
    if (!cell) return { left, right: left, top, bottom }
    return placeInText(cell, shownText((cell.dataset.raw ?? '').slice(0, offset)).length)
  }

  /** Returns the first row whose lower edge is below a height on the page. */
  rowAt(y: number): number {
    let [first, last] = [0, this.rowCount - 1]
    while (first < last) {
      const middle = Math.floor((first + last) / 2)
      if (this.rowRect(middle).bottom > y) last = middle
      else first = middle + 1
    }
    return first
  }

  /**
   * Stores the text that the user has typed in a cell. The note returns it later if an input method has composed it, and
   * `update` must know until then what the rows show.
   */
  keepText(row: number, column: number, text: string) {
    const texts = padded([...this.#content.rows[row]!], column + 1, '')
    texts[column] = text
    this.#content = { ...this.#content, rows: this.#content.rows.with(row, texts) }
  }

  /** Draws only the changed rows anew, so that the cursor stays in its cell. */
  update(content: TableGrid) {
    const before = this.#content
    const [, ...oldRows] = before.rows
    const [, ...rows] = content.rows
    const grown = rows.length - oldRows.length
    this.#content = content
    if (
      before.columnCount !== content.columnCount ||
      before.readOnly !== content.readOnly ||
      oldRows.length > mostRowsInOnePart !== rows.length > mostRowsInOnePart ||
      Math.abs(grown) > rowsInPart
    ) {
      this.#drawAll()
      return
    }
    const shorter = Math.min(oldRows.length, rows.length)
    let start = 0
    while (start < shorter && isSameRow(oldRows[start]!, rows[start]!)) start++
    let end = 0
    while (end < shorter - start && isSameRow(oldRows.at(-1 - end)!, rows.at(-1 - end)!)) end++

    this.#write(0)
    const last = shorter - end
    for (let row = start + 1; row <= last; row++) this.#write(row)
    for (let row = last + 1; row <= last + grown; row++) this.#insert(row)
    for (let count = grown; count < 0; count++) this.#remove(last + 1)
    if (grown) this.#renumber()
    this.align()
    this.#setDirection()
  }

  #write(index: number) {
    if (index && !this.#partOf(index).part.isDrawn) return
    const texts = this.#content.rows[index]!
    const row = this.row(index)
    for (const [column, cell] of [...row.cells].entries()) setCellText(cell, texts[column] ?? '')
    this.#markLinks(row)
  }

  #insert(index: number) {
    const { part, offset } = this.#partOf(index)
    part.size++
    if (part.isDrawn) part.element.insertBefore(this.#makeRow(index), part.element.rows[offset] ?? null)
  }

  #remove(index: number) {
    const { part, offset } = this.#partOf(index)
    part.size--
    if (part.isDrawn) part.element.rows[offset]!.remove()
  }

  #renumber() {
    let index = 1
    for (const { element, size } of this.#parts) {
      for (const [offset, row] of [...element.rows].entries()) {
        const text = String(index + offset)
        if (row.cells[0]?.dataset.row === text) continue
        for (const cell of row.cells) cell.dataset.row = text
      }
      index += size
    }
  }

  #findNumbers() {
    const { alignments, rows, columnCount } = this.#content
    this.#numeric = Array.from({ length: columnCount }, (_, column) => !alignments[column] && isNumeric(rows, column))
  }

  /**
   * Aligns the columns as the note says. A column of numbers without an alignment is aligned at the end, where numbers
   * can be compared. While the user writes in the table, no column changes its side.
   */
  align() {
    if (!this.table.contains(document.activeElement)) this.#findNumbers()
    for (const [column, cell] of [...this.row(0).cells].entries()) {
      const side = this.#sideOf(column)
      if ((cell.dataset.align ?? null) === side) continue
      for (const row of this.table.rows) setSide(row.cells[column]!, side)
    }
  }

  #setDirection() {
    const direction = detectLineDirection(this.#content.rows[0]!.join(' '))
    if (direction === 'auto') this.table.removeAttribute('dir')
    else this.table.dir = direction
  }
}

const grids = new WeakMap<Element, DrawnGrid>()

export const keepGrid = (container: Element, grid: DrawnGrid) => void grids.set(container, grid)

/** Returns the grid in a table's container. Several widgets may share this container one after the other. */
export const gridOf = (container: Element): DrawnGrid => grids.get(container)!
