import type { TaskSection } from '#core/tasks/index.ts'

/** At most so many tasks, taken from the first sections on. */
export function limitSections(sections: readonly TaskSection[], limit: number): TaskSection[] {
  let left = limit
  const limited: TaskSection[] = []
  for (const section of sections) {
    if (left <= 0) break
    limited.push({ ...section, items: section.items.slice(0, left), total: section.items.length })
    left -= section.items.length
  }
  return limited
}
