import type { TaskInfo } from '#core/tasks/index.ts'
import {
  extractTaskTags,
  parseTimeRangePrefix,
  toCleanText,
  withGlobalFilter,
  withTaskTime,
  writtenTaskTags,
} from '#shared/markdown/index.ts'

/** Counts the words at the start that two lists have in common. */
function sharedStart(one: readonly string[], other: readonly string[]): number {
  const at = one.findIndex((word, index) => word !== other[index])
  return at < 0 ? one.length : at
}

/**
 * The description of a task with another title. A title shows neither tags nor the text that marks tasks, so they stay
 * where they are among the words, and the time in front. Null when nothing was typed or changed.
 */
export function renamedDescription(info: TaskInfo, typed: string, globalFilter: string): string | null {
  // A task is one line.
  const title = typed.replace(/\s+/g, ' ').trim()
  if (!title || title === info.title) return null
  const typedTags = extractTaskTags(title)
  const { rest } = parseTimeRangePrefix(info.description)
  const parts = (/\s/.test(globalFilter) ? rest.replaceAll(globalFilter, ' ') : rest).split(/\s+/).filter(Boolean)
  const shownOf = (part: string) => toCleanText(part, globalFilter)
  const [old, wanted] = [parts.map(shownOf).filter(Boolean), title.split(' ')]
  const before = sharedStart(old, wanted)
  const after = sharedStart(old.slice(before).reverse(), wanted.slice(before).reverse())
  const changed = wanted.slice(before, wanted.length - after)

  const renamed: string[] = []
  let seen = 0
  for (const part of parts) {
    const isShown = shownOf(part) !== ''
    const hidden = isShown ? writtenTaskTags(part) : [part]
    if (isShown && seen === 0 && before === 0) renamed.push(...changed.splice(0))
    if (isShown) seen++
    if (isShown && (seen <= before || seen > old.length - after)) renamed.push(part)
    else renamed.push(...hidden.filter((tag) => !typedTags.includes(tag.slice(1).toLowerCase())))
    if (seen === before && before > 0) renamed.push(...changed.splice(0))
  }
  const words = [...renamed, ...changed].join(' ')
  const description = info.description.includes(globalFilter) ? withGlobalFilter(words, globalFilter) : words
  // A time that was typed in front is the new one.
  const isTimed = parseTimeRangePrefix(description).time !== null
  return info.time && !isTimed ? withTaskTime(description, info.time) : description
}
