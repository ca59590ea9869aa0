import type { EditorView } from '@codemirror/view'
import { cellAt, cellOf, focusCell, placeOf, tableStart } from './cell-editing.ts'
import { typedIn, typeOn } from './cell-text.ts'
import { gridOf } from './table-grid.ts'

interface Place {
  row: number
  column: number
}

/** Returns the index of the item that is most alike. Of several, it is the one nearest to the wanted index. */
function mostAlike<Item>(items: readonly Item[], wanted: number, likeness: (item: Item, index: number) => number) {
  let best = { index: wanted, alike: -1 }
  for (const [index, item] of items.entries()) {
    const alike = likeness(item, index)
    const isNearer = Math.abs(index - wanted) < Math.abs(best.index - wanted)
    if (alike > best.alike || (alike === best.alike && isNearer)) best = { index, alike }
  }
  return best.index
}

/** Finds a cell in another version of its table, by the texts of its row and by its heading. */
export function findCell(
  before: readonly (readonly string[])[],
  { row, column }: Place,
  after: readonly (readonly string[])[],
  wanted: Place = { row, column },
): Place {
  const texts = before[row]!
  const text = texts[column] ?? ''
  const heading = before[0]![column] ?? ''
  const same = (one: string | undefined, other: string) => Number(other !== '' && one === other)
  const newRow = mostAlike(after, wanted.row, (cells) => {
    const shared = texts.filter((one) => one && cells.includes(one)).length
    return shared + (text && cells.includes(text) ? texts.length : 0)
  })
  const newColumn = mostAlike(
    after[newRow]!,
    wanted.column,
    (one, index) => 2 * same(one, text) + same(after[0]![index], heading),
  )
  return { row: newRow, column: newColumn }
}

/**
 * Updates a table, and keeps the cursor among the words that the user is typing. Another program may have moved their
 * cell, or changed the columns, so that all cells are drawn anew.
 */
export function followCell(container: HTMLElement, view: EditorView, update: () => void) {
  const active = container.contains(document.activeElement) ? cellOf(document.activeElement) : null
  if (!active) return update()
  const grid = gridOf(container)
  const before = grid.texts
  const place = placeOf(active)
  const typed = typedIn(active)
  update()
  const wanted = active.isConnected ? placeOf(active) : place
  const isSame = before[place.row]!.every((text, column) => text === grid.texts[wanted.row]?.[column])
  const { row, column } = typed && !isSame ? findCell(before, place, grid.texts, wanted) : wanted
  if (active.isConnected && row === wanted.row && column === wanted.column) return
  queueMicrotask(() => {
    // A command may have led the cursor elsewhere.
    if (document.activeElement !== document.body && document.activeElement !== active) return
    const start = tableStart(view, container)
    focusCell(view, start, row, column)
    const cell = cellAt(view, start, row, column)
    if (typed && cell && cell === document.activeElement) typeOn(cell, typed)
  })
}
