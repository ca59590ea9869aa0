export interface CellPlace {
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
  { row, column }: CellPlace,
  after: readonly (readonly string[])[],
  wanted: CellPlace = { row, column },
): CellPlace {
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
