import type { TaskInfo } from '#core/tasks/index.ts'
import { extractTaskTags, withGlobalFilter, withTaskTime, writtenTaskTags } from '#shared/markdown/index.ts'

/**
 * The description of a task with another title. A title shows neither tags nor the text that marks tasks, so they are
 * added again, and the time in front. Null when nothing was typed or changed.
 */
export function renamedDescription(info: TaskInfo, typed: string, globalFilter: string): string | null {
  // A task is one line.
  const title = typed.replace(/\s+/g, ' ').trim()
  if (!title || title === info.title) return null
  const typedTags = extractTaskTags(title)
  const others = writtenTaskTags(info.description).filter((tag) => !typedTags.includes(tag.slice(1).toLowerCase()))
  const words = [title, ...others].join(' ')
  const description = info.description.includes(globalFilter) ? withGlobalFilter(words, globalFilter) : words
  return info.time ? withTaskTime(description, info.time) : description
}
