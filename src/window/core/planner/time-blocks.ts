import {
  fenceWalker,
  formatBlockTime,
  parseTimeBlockLine,
  toOneLine,
  type TimeBlockLine,
} from '#shared/markdown/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { isBoardPath, isDrawingPath, noteBaseName, pathBaseName } from '#shared/paths/index.ts'
import { endOfItem, replaceLines } from '../tasks/note-lines.ts'

export interface TimeBlockAttachment {
  /** The file and perhaps the heading that the link names. */
  target: string
  label: string
  embed: boolean
  kind: 'note' | 'sketch' | 'board' | 'file'
}

/** A time block of a note, with what hangs below it. */
export interface TimeBlock extends TimeBlockLine {
  /** From 0. */
  line: number
  /** With their own indentation. */
  childLines: string[]
  attachments: TimeBlockAttachment[]
}

export interface NewTimeBlock {
  start: number
  end: number
  title: string
  tag?: string | null
  fields?: Record<string, string>
  /** False for a plain list item. */
  isTask?: boolean
  done?: boolean
  /** The state of a checkbox that is not done: open, "/" or "-". */
  symbol?: string | null
}

/** What is left out stays as it is; a tag of null goes. */
export type TimeBlockPatch = Partial<Pick<TimeBlock, 'start' | 'end' | 'title' | 'tag' | 'fields' | 'isTask' | 'done'>>

export class StaleTimeBlockError extends Error {
  override name = 'StaleTimeBlockError'
  constructor() {
    super('This block changed in the note since it was loaded')
  }
}

/** Files may have other line ends, and a mark at their start, than the texts that `rewriteNote` gives. */
const linesOf = (text: string) => new StoredText(text).text.split('\n')

export function formatTimeBlockLine(block: NewTimeBlock, indent = ''): string {
  const { start, end, title, tag, fields = {}, isTask = true, done, symbol } = block
  const state = done ? 'x' : symbol === '/' || symbol === '-' ? symbol : ' '
  const type = tag ? ` #${tag}` : ''
  const written = Object.entries(fields).map(([key, value]) => ` @${key}:${value}`)
  const times = `${formatBlockTime(start)}-${formatBlockTime(end)}`
  return `${indent}- ${isTask ? `[${state}] ` : ''}${times} ${toOneLine(title.trim())}${type}${written.join('')}`
}

export function mergeTimeBlock(block: TimeBlock, { title, tag, done, ...patch }: TimeBlockPatch): NewTimeBlock {
  return {
    start: patch.start ?? block.start,
    end: patch.end ?? block.end,
    // Without a title the line would no longer be a block.
    title: title?.trim() ? title : block.title,
    tag: tag === undefined ? block.tag : tag,
    fields: patch.fields ?? block.fields,
    // What is done needs a box to say so.
    isTask: patch.isTask ?? (block.isTask || done === true),
    done: done ?? block.done,
    symbol: done === undefined ? block.symbol : null,
  }
}

const indentOf = (line: string) => /^\s*/.exec(line)![0]
const widthOf = (indent: string) => indent.length + 3 * indent.split('\t').length - 3

/** The lines under a list item, with blank lines and code among them. */
const blockChildLines = (lines: readonly string[], index: number): string[] =>
  lines.slice(index + 1, endOfItem(lines, index))

/** Returns what is deleted with a block: all up to the first blank line. Code stays in one piece. */
function deletedLinesOf(childLines: readonly string[]): readonly string[] {
  const isCode = fenceWalker()
  const end = childLines.findIndex((line) => !isCode(line) && !line.trim())
  return end < 0 ? childLines : childLines.slice(0, end)
}

const LINK = /(!?)\[\[([^[\]|]+)(?:\|([^[\]]*))?\]\]/g

/** A "#" beside a space belongs to the file's name, as in "Sprint #12". */
export const withoutHeading = (target: string): string => target.split(/(?<=\S)#(?=\S)/, 1)[0]!

function attachmentKindOf(target: string): TimeBlockAttachment['kind'] {
  if (isDrawingPath(target)) return 'sketch'
  if (isBoardPath(target)) return 'board'
  const name = pathBaseName(target)
  return !name.includes('.') || /\.md$/i.test(name) ? 'note' : 'file'
}

const attachmentsOf = (childLines: readonly string[]): TimeBlockAttachment[] =>
  proseOf(childLines).flatMap((line) =>
    Array.from(line.matchAll(LINK), ([, mark, text, alias]) => {
      const target = text!.trim()
      const file = withoutHeading(target)
      const label = alias?.trim() || noteBaseName(file)
      return { target, label, embed: mark === '!', kind: attachmentKindOf(file) }
    }),
  )

/** Empties the lines of code, which stay in their places. */
function proseOf(lines: readonly string[]): string[] {
  const isCode = fenceWalker()
  return lines.map((line) => (isCode(line) ? '' : line))
}

const SCHEDULE_HEADING = /^#{1,6}\s+schedule\s*$/i
const headingLevel = (line: string) => /^(#{1,6})\s+\S/.exec(line)?.[1]!.length ?? 0

/** Returns the line of a note at which a block with this start belongs. */
function findScheduleInsertIndex(lines: readonly string[], start: number): { index: number; needsHeading: boolean } {
  const prose = proseOf(lines)
  const heading = prose.findIndex((line) => SCHEDULE_HEADING.test(line))
  if (heading < 0) return { index: lines.length, needsHeading: true }
  const level = headingLevel(prose[heading]!)
  let index = heading + 1
  for (let at = index; at < lines.length; at++) {
    const other = headingLevel(prose[at]!)
    if (other && other <= level) break
    const block = parseTimeBlockLine(prose[at]!)
    if (!block || block.indent) continue
    if (block.start > start) return { index: at, needsHeading: false }
    index = at + 1 + blockChildLines(lines, at).length
  }
  return { index, needsHeading: false }
}

function locateTimeBlock(lines: readonly string[], { line, raw }: TimeBlock): number {
  const index = lines[line] === raw ? line : lines.indexOf(raw)
  if (index < 0) throw new StaleTimeBlockError()
  return index
}

/** Whether a block that was read again is still the one that the user saw. */
export const isSameBlock = (one: TimeBlock, other: TimeBlock): boolean =>
  one.start === other.start && one.title === other.title

/** Returns a block as it stands in the note now. Somebody else may have ticked it, or changed its end. */
function latestOf(text: string, block: TimeBlock, patch: TimeBlockPatch): TimeBlock {
  // New fields replace all others, also those that nobody has read.
  if (patch.fields || linesOf(text).includes(block.raw)) return block
  const [now, ...others] = timeBlockGrammar.parse(text).filter((one) => isSameBlock(one, block))
  if (!now || others.length) throw new StaleTimeBlockError()
  return now
}

/**
 * Reads and changes the time blocks of a note. The changes are made for `rewriteNote`: they work on lines that end in
 * "\n", and throw when the block is no longer as it was read.
 */
export const timeBlockGrammar = {
  parse(text: string): TimeBlock[] {
    const lines = linesOf(text)
    return proseOf(lines)
      .flatMap((prose, line) => {
        const block = parseTimeBlockLine(prose)
        if (!block) return []
        const childLines = blockChildLines(lines, line)
        return [{ ...block, line, childLines, attachments: attachmentsOf(childLines) }]
      })
      .sort((one, other) => one.start - other.start)
  },

  /** Under "Schedule", in the order of the day. */
  insert(text: string, block: NewTimeBlock, childLines: readonly string[] = []): string {
    const lines = linesOf(text)
    const { index, needsHeading } = findScheduleInsertIndex(lines, block.start)
    const added = [formatTimeBlockLine(block), ...childLines]
    if (needsHeading) {
      while (lines.length && !lines.at(-1)!.trim()) lines.pop()
      if (lines.length) lines.push('')
      lines.push('## Schedule', ...added, '')
    } else {
      lines.splice(index, 0, ...added)
    }
    return lines.join('\n')
  },

  /**
   * In its place, unless it begins at another time: blocks stand in the order of the day. What somebody else has changed
   * in its line since stays, if the patch doesn't name it.
   */
  update(text: string, loaded: TimeBlock, patch: TimeBlockPatch): string {
    const block = latestOf(text, loaded, patch)
    if (patch.start !== undefined && patch.start !== block.start) return timeBlockGrammar.move(text, block, patch)
    const lines = linesOf(text)
    lines[locateTimeBlock(lines, block)] = formatTimeBlockLine(mergeTimeBlock(block, patch), block.indent)
    return lines.join('\n')
  },

  /** Takes the block out with all lines under it, which come back as they would stand under a block without indentation. */
  remove(text: string, block: TimeBlock): { content: string; childLines: string[] } {
    const lines = linesOf(text)
    const index = locateTimeBlock(lines, block)
    const removed = blockChildLines(lines, index)
    lines.splice(index, 1 + removed.length)
    const childLines = removed.map((line) => {
      if (line.startsWith(block.indent)) return line.slice(block.indent.length)
      return ' '.repeat(Math.max(widthOf(indentOf(line)) - widthOf(block.indent), 0)) + line.trimStart()
    })
    return { content: lines.join('\n'), childLines }
  },

  /** Deletes the block and what stands directly below it. Other notes below it stay, and move out to its depth. */
  delete(text: string, block: TimeBlock): string {
    const lines = linesOf(text)
    const index = locateTimeBlock(lines, block)
    const deleted = deletedLinesOf(blockChildLines(lines, index))
    // The user was asked about the lines that stood there when the block was loaded.
    if (deleted.join('\n') !== deletedLinesOf(block.childLines).join('\n')) throw new StaleTimeBlockError()
    lines.splice(index + 1, deleted.length)
    return replaceLines(lines, new Map([[index, []]]))
      .flat()
      .join('\n')
  },
  /** Counts the lines that are deleted with the block, except empty ones and those with nothing but an attachment. */
  countDeletedLines: ({ childLines }: TimeBlock): number =>
    deletedLinesOf(childLines).filter((line) => /[^\s*+-]/.test(line.replace(LINK, ''))).length,

  /** To where its new start belongs. */
  move(text: string, block: TimeBlock, patch: TimeBlockPatch): string {
    const { content, childLines } = timeBlockGrammar.remove(text, block)
    return timeBlockGrammar.insert(content, mergeTimeBlock(block, patch), childLines)
  },

  /** Adds a link as the last line under the block. */
  attach(text: string, block: TimeBlock, link: string): string {
    const lines = linesOf(text)
    const index = locateTimeBlock(lines, block)
    const end = index + 1 + blockChildLines(lines, index).length
    lines.splice(end, 0, `${block.indent}    - ${link}`)
    return lines.join('\n')
  },
}
