import type { TaskInfo, TaskSection } from '#core/tasks/index.ts'

/** In pixels. */
export interface RowSizes {
  heading: number
  row: number
}

interface SectionPart {
  section: TaskSection
  items: readonly TaskInfo[]
  hasHeading: boolean
}

export interface SectionsInView {
  parts: SectionPart[]
  /** The heights of what is left out before and behind the parts. */
  before: number
  after: number
}

const within = (value: number, most: number) => Math.max(0, Math.min(most, value))

/** Returns the part of a long list that stands between two heights. */
export function sectionsInView(
  sections: readonly TaskSection[],
  isFolded: (section: TaskSection) => boolean,
  from: number,
  to: number,
  { heading, row }: RowSizes,
): SectionsInView {
  const parts: SectionPart[] = []
  let before = 0
  let after = 0
  let top = 0
  for (const section of sections) {
    const count = isFolded(section) ? 0 : section.items.length
    const rowsTop = top + (section.label ? heading : 0)
    const bottom = rowsTop + count * row
    if (bottom <= from) before = bottom
    else if (top >= to) after += bottom - top
    else {
      const start = within(Math.floor((from - rowsTop) / row), count)
      const end = within(Math.ceil((to - rowsTop) / row), count)
      if (start) before = rowsTop + start * row
      after += (count - end) * row
      parts.push({ section, items: section.items.slice(start, end), hasHeading: !start })
    }
    top = bottom
  }
  return { parts, before, after }
}
