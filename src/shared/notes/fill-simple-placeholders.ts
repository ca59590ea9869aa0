import { todayDateString } from '../paths/index.ts'

/** Fills in what templates can name without running a script. */
export function fillSimplePlaceholders(
  text: string,
  {
    title,
    date = todayDateString(),
    time = new Date().toTimeString().slice(0, 5),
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
