/** Text gets smaller than this part of its size only if it would be cut off otherwise. */
const LEAST_TEXT = 0.5
/** In tables that are too wide, longer words break, such as addresses. A multiple of the text's size. */
const LONGEST_WORD = 20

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

const isTable = (block: HTMLElement) => block.matches('table')
const widthOf = (block: HTMLElement) => block.getBoundingClientRect().width

/** As wide as tables are if no word breaks, and code if no line breaks. */
const unbroken = (block: HTMLElement) => ({ width: isTable(block) ? 'min-content' : 'max-content' })

function breakLongWords(table: HTMLElement): void {
  const longest = LONGEST_WORD * Number.parseFloat(getComputedStyle(table).fontSize)
  const wideCells = (within: HTMLElement) =>
    [...within.querySelectorAll<HTMLElement>('th, td')].filter((cell) => widthOf(cell) > longest)
  for (const { style } of measureWith([table], unbroken, wideCells)[0]!) {
    style.overflowWrap = 'anywhere'
    style.minWidth = `${longest}px`
  }
}

/** Returns false if the text would have to be smaller than this part of its size. */
function shrink(block: HTMLElement, room: number, least: number): boolean {
  let size = Number(block.style.zoom || 1)
  // Borders don't get thinner than a pixel, so a table with many columns takes several steps.
  for (let step = 0; step < 5; step++) {
    const [needed] = measureWith([block], unbroken, widthOf)
    if (needed! <= room) break
    size *= Math.floor((room / needed!) * 100) / 100
    if (size < least) return false
    block.style.zoom = String(size)
  }
  return true
}

function narrow(block: HTMLElement, room: number): void {
  if (isTable(block)) {
    // Read by the style sheets.
    block.style.setProperty('--cell-margin', '0.3em')
    breakLongWords(block)
  }
  if (shrink(block, room, LEAST_TEXT)) return
  block.style.overflowWrap = 'anywhere'
  if (isTable(block)) {
    block.style.zoom = String(LEAST_TEXT)
    shrink(block, room, 0)
  } else {
    // Broken lines are read most easily at their full size.
    block.style.zoom = ''
    for (const text of [block, ...block.querySelectorAll('code')]) text.style.whiteSpace = 'pre-wrap'
  }
}

/**
 * Makes tables and blocks of code smaller that are too wide for their place. Where that isn't enough, their text breaks.
 */
export function fitWidth(blocks: HTMLElement[]): void {
  const rooms = measureWith(blocks, () => ({ display: 'block', width: 'auto' }), widthOf)
  for (const [index, needed] of measureWith(blocks, unbroken, widthOf).entries())
    if (needed > rooms[index]! + 0.5) narrow(blocks[index]!, rooms[index]!)
}
