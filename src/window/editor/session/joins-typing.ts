import type { ChangeSet } from '@codemirror/state'
import { changesBetween } from '#shared/notes/index.ts'

const countLines = (text: string) => text.split('\n').length

/**
 * Whether what another program has made of the old text can be merged with what was typed on it meanwhile: it has only
 * added lines, or changed some in which nobody types. It may not have read all that the user wrote: what it replaces has to
 * be in `known`, the last text that was its own. A text that lacks lines, or its end, may still be on its way to the disk.
 */
export function joinsTyping(old: string, theirs: string, typed: ChangeSet, known: string): boolean {
  return changesBetween(old, theirs).every(({ from, to, insert }) => {
    const start = old.slice(0, from).lastIndexOf('\n') + 1
    const nextEnd = old.indexOf('\n', to)
    const end = nextEnd < 0 ? old.length : nextEnd
    const isBehindLine = from === end && insert.startsWith('\n')
    const isBeforeLine = (from === start || from === old.length) && insert.endsWith('\n')
    if (from === to && (isBehindLine || isBeforeLine)) return true
    return (
      to < old.length &&
      !typed.touchesRange(start, end) &&
      countLines(old.slice(from, to)) <= countLines(insert) &&
      known.includes(old.slice(start, end))
    )
  })
}
