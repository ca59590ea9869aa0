import { dateFromToday, todayDateString } from '#shared/paths/index.ts'
import { isUnderText } from '../extensions/formatting/index.ts'
import { parseListMarker } from '../extensions/lists/index.ts'
import { findTableAt, focusCell, walkIntoCell } from '../extensions/tables/index.ts'
import { setTimelineEditing, timelineBlockId } from '../extensions/timeline/timeline-state.ts'
import type { SlashCommandContext } from './slash-command.ts'
import { replaceTypedCommand } from './replace-typed-command.ts'

/**
 * Returns where a block begins, and the line breaks before it. A block stands on a line of its own: it replaces an
 * empty line or list item with its indentation, or goes below the text of the line.
 */
export function placeOfBlock({ view, from, pos }: Pick<SlashCommandContext, 'view' | 'from' | 'pos'>, breaks = '\n\n') {
  const line = view.state.doc.lineAt(from)
  const before = view.state.sliceDoc(line.from, from)
  const marker = parseListMarker(before)
  const isEmptyItem = marker?.markerFull === before.trimStart() && !view.state.sliceDoc(pos, line.to).trim()
  if (before.trim() && !isEmptyItem) return { from, above: breaks }
  return { from: line.from, above: isUnderText(view.state, line) ? breaks.slice(1) : '' }
}

/** Puts a block in the place of the typed command. `select` counts from the start of the block. */
function insertBlock(
  context: SlashCommandContext,
  block: string,
  select: number | [number, number] = block.length,
  breaks?: string,
): boolean {
  const { doc } = context.view.state
  const { from, above } = placeOfBlock(context, breaks)
  const [start, end] = typeof select === 'object' ? select : [select, select]
  // The rest of the line would belong to a table or quote, or keep a code block from ending.
  const hasRest = doc.sliceString(context.pos, doc.lineAt(context.pos).to).trim() !== ''
  const below = hasRest ? '\n\n'.slice(/\n{0,2}$/.exec(block)![0].length) : ''
  return replaceTypedCommand({ ...context, from }, above + block + below, [above.length + start, above.length + end])
}

const placeOf = (block: string, word: string): [number, number] => {
  const at = block.indexOf(word)
  return [at, at + word.length]
}

export const slashInsertCodeFence = (context: SlashCommandContext, language = ''): boolean =>
  insertBlock(context, `\`\`\`${language}\n\n\`\`\``, language.length + 4, '\n')

export const slashInsertDivider = (context: SlashCommandContext): boolean => insertBlock(context, '---\n\n')

/** Puts the cursor into a cell of the new table. It stays in the text if the table isn't drawn as a grid. */
function writeInCell(
  { view }: SlashCommandContext,
  write: typeof focusCell | typeof walkIntoCell,
  ...cell: [number, number]
) {
  const table = findTableAt(view.state.doc, view.state.selection.main.from)
  if (table) write(view, table.from, ...cell)
  // The cell has a selection of its own.
  if (table && !view.hasFocus) view.dispatch({ selection: { anchor: table.from } })
  return true
}

const TABLE = `| Column 1 | Column 2 | Column 3 |
|----------|----------|----------|
|          |          |          |
`

export function slashInsertTable(context: SlashCommandContext): boolean {
  insertBlock(context, TABLE, placeOf(TABLE, 'Column 1'))
  return writeInCell(context, focusCell, 0, 0)
}

const HOURS = ['7am', '8am', '9am', '10am', '11am', '12pm', '1pm', '2pm', '3pm', '4pm', '5pm', '6pm', '7pm']

export function slashInsertWeeklyTimetable(context: SlashCommandContext): boolean {
  const rows = HOURS.map((hour) => `| ${hour.padEnd(4)} |        |         |           |          |        |\n`)
  const head = `| Time | Monday | Tuesday | Wednesday | Thursday | Friday |
|------|--------|---------|-----------|----------|--------|
`
  insertBlock(context, head + rows.join(''), head.length + '| 7am  | '.length)
  return writeInCell(context, walkIntoCell, 1, 1)
}

export function slashInsertTimeblock(context: SlashCommandContext): boolean {
  const today = new Date().toLocaleDateString('en-US', { weekday: 'long', month: 'short', day: 'numeric' })
  const head = `## Timeblock - ${today}\n\n| Time | Block |\n|------|-------|\n`
  const rows = Array.from({ length: 16 }, (_, hour) => `| ${hour + 6}:00 |       |\n`)
  insertBlock(context, head + rows.join(''), head.length + '| 6:00 | '.length)
  return writeInCell(context, walkIntoCell, 1, 1)
}

export function slashInsertTimeline(context: SlashCommandContext): boolean {
  const block = `:::timeline\nTask 1 | ${todayDateString()} | ${dateFromToday(7)} | blue\n:::\n`
  insertBlock(context, block, placeOf(block, 'Task 1'))
  // The chart would hide the selected text, which the user now replaces.
  const { state } = context.view
  const blockId = timelineBlockId({ lineNumber: state.doc.lineAt(state.selection.main.from).number - 1 })
  context.view.dispatch({ effects: setTimelineEditing.of({ blockId, editing: true }) })
  return true
}

export const slashInsertCallout = (context: SlashCommandContext, type: string): boolean =>
  insertBlock(context, `> [!${type}]\n> `)
