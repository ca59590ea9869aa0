/** Text gets smaller than this part of its size only if it would be cut off otherwise. */
const LEAST_TEXT = 0.5
/** In tables that are too wide, longer words break, such as addresses. A multiple of the text's size. */
const LONGEST_WORD = 20

/** A table or a block of code, and the width that it may have. */
interface Placed {
  block: HTMLElement
  room: number
}

const isTable = (block: HTMLElement) => block.matches('table')
const widthOf = (block: HTMLElement) => block.getBoundingClientRect().width

function isTooWide(block: HTMLElement): boolean {
  const { paddingLeft, paddingRight } = getComputedStyle(block.parentElement!)
  const room = block.parentElement!.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
  return widthOf(block) > room + 1 || block.scrollWidth > block.clientWidth + 1
}

/** Returns what `measure` finds while the blocks have this style. All change at once, since each change costs a layout. */
function measureWith<Found>(
  blocks: HTMLElement[],
  styleOf: (block: HTMLElement) => Partial<CSSStyleDeclaration>,
  measure: (block: HTMLElement) => Found,
): Found[] {
  const styles = blocks.map(({ style }) => style.cssText)
  for (const block of blocks) Object.assign(block.style, { maxWidth: 'none' }, styleOf(block))
  const found = blocks.map(measure)
  for (const [index, block] of blocks.entries()) block.style.cssText = styles[index]!
  return found
}

/** As wide as tables are if no word breaks, and code if no line breaks. */
const unbroken = (block: HTMLElement) => ({ width: isTable(block) ? 'min-content' : 'max-content' })

function breakLongWords(tables: HTMLElement[]): void {
  const findWideCells = (table: HTMLElement) => {
    const longest = LONGEST_WORD * Number.parseFloat(getComputedStyle(table).fontSize)
    const cells = [...table.querySelectorAll<HTMLElement>('th, td')].filter((cell) => widthOf(cell) > longest)
    return cells.map(({ style }) => ({ style, longest }))
  }
  for (const { style, longest } of measureWith(tables, unbroken, findWideCells).flat()) {
    style.overflowWrap = 'anywhere'
    style.minWidth = `${longest}px`
  }
}

/** Returns those whose text would have to be smaller than this part of its size. */
function shrink(all: Placed[], least: number): Placed[] {
  const tooSmall: Placed[] = []
  let left = all
  // Borders don't get thinner than a pixel, so a table with many columns takes several steps.
  for (let step = 0; step < 5 && left.length > 0; step++) {
    const blocks = left.map(({ block }) => block)
    const needed = measureWith(blocks, unbroken, widthOf)
    left = left.filter((placed, index) => {
      const part = placed.room / needed[index]!
      if (part >= 1) return false
      const { style } = placed.block
      const size = (Number(style.zoom || 1) * Math.floor(part * 100)) / 100
      if (size < least) tooSmall.push(placed)
      else style.zoom = String(size)
      return size >= least
    })
  }
  return tooSmall
}

/**
 * Makes tables and blocks of code smaller that are too wide for their place. Where that isn't enough, their text breaks.
 */
export function fitWidth(blocks: HTMLElement[]): void {
  const wide = blocks.filter(isTooWide)
  const rooms = measureWith(wide, () => ({ display: 'block', width: 'auto', alignSelf: 'stretch' }), widthOf)
  const tables = wide.filter(isTable)
  // Read by the style sheets.
  for (const { style } of tables) style.setProperty('--cell-margin', '0.3em')
  breakLongWords(tables)
  const placed = wide.map((block, index) => ({ block, room: rooms[index]! }))
  const tooSmall = shrink(placed, LEAST_TEXT)
  for (const { block } of tooSmall) {
    block.style.overflowWrap = 'anywhere'
    block.style.zoom = isTable(block) ? String(LEAST_TEXT) : ''
    // Broken lines are read most easily at their full size.
    if (!isTable(block))
      for (const text of [block, ...block.querySelectorAll('code')]) text.style.whiteSpace = 'pre-wrap'
  }
  shrink(
    tooSmall.filter(({ block }) => isTable(block)),
    0,
  )
}
