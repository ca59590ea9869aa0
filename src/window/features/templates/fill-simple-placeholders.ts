import { todayDateString } from '#shared/paths/index.ts'
import { formatTemplateDate } from '#workers/templates/dates.ts'

/** What a template looks like in a note, without running it. */
export function fillSimplePlaceholders(
  text: string,
  {
    title,
    date = todayDateString(),
    time = formatTemplateDate(new Date(), 'HH:mm'),
  }: {
    title: string
    date?: string
    time?: string
  },
): string {
  return text
    .replace(/\{\{title\}\}/gi, () => title || 'Untitled')
    .replace(/\{\{date\}\}/gi, () => date)
    .replace(/\{\{time\}\}/gi, () => time)
}
