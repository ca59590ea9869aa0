import type { TaskSection } from '#core/tasks/index.ts'

/** Keeps only the first tasks of a list. */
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
