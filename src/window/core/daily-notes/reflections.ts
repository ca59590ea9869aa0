import { formatDailyNoteName, parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import type { DailyNoteSettings } from '../notes/open-daily-note-service.ts'
import type { DailyNoteFiles } from './daily-note-files.ts'
import type { DailyNoteEntry } from './list-daily-notes.ts'

const REFLECTIONS_HEADING = '## Reflections'

export interface Reflection {
  /** Null when the section quotes none. */
  prompt: string | null
  response: string
}

const isBlank = (line: string) => !line.trim()

/** Without the empty lines around them. */
function trimLines(lines: readonly string[]): string[] {
  const first = lines.findIndex((line) => !isBlank(line))
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex((line) => !isBlank(line)) + 1)
}

/** The first section counts. It reaches to the next heading of its level. */
function findSection(lines: readonly string[]): { start: number; end: number } | null {
  const start = lines.findIndex((line) => /^##\s+Reflections$/.test(line.trim()))
  if (start < 0) return null
  const end = lines.findIndex((line, index) => index > start && /^##\s/.test(line))
  return { start, end: end < 0 ? lines.length : end }
}

export function readReflectionSection(text: string): Reflection | undefined {
  const lines = text.split('\n')
  const section = findSection(lines)
  const inside = section ? trimLines(lines.slice(section.start + 1, section.end)) : []
  const quote = /^>(.*)$/s.exec(inside[0]?.trim() ?? '')
  const prompt = quote && quote[1]!.trim()
  const response = inside
    .slice(quote ? 1 : 0)
    .join('\n')
    .trim()
    .replace(/^\\(?=\\*##\s)/gm, '')
  return prompt || response ? { prompt, response } : undefined
}

/** Without an answer the section goes. A line in it that would end the section begins with a backslash. */
export function writeReflectionSection(text: string, prompt: string, response: string): string {
  const lines = text.split('\n')
  const found = findSection(lines)
  const answer = response.trim().replace(/^(?=\\*##\s)/gm, '\\')
  if (!found && !answer) return text
  const section = answer && `${REFLECTIONS_HEADING}\n\n> ${prompt.trim().replace(/(?<!\s)\s*\n\s*/g, ' ')}\n\n${answer}`
  if (!found) return [text.trimEnd(), `${section}\n`].filter(Boolean).join('\n\n')
  const before = lines.slice(0, found.start)
  while (before.length && isBlank(before.at(-1)!)) before.pop()
  const whole = [before.join('\n'), section, lines.slice(found.end).join('\n')].filter(Boolean).join('\n\n')
  return whole.endsWith('\n') ? whole : `${whole}\n`
}

export const reflectionService = {
  /** Returns the path of today's note, null when nothing was saved. */
  saveToToday: (
    files: DailyNoteFiles,
    vaultPath: string | null,
    prompt: string,
    response: string,
    settings: DailyNoteSettings,
    today = todayDateString(),
  ): Promise<string | null> =>
    files.changeDay(today, vaultPath, settings, (text) => writeReflectionSection(text, prompt, response)),

  /** Throws when the note can't be read: what it holds must not be taken for nothing, and replaced. */
  async loadToday(
    files: DailyNoteFiles,
    vaultPath: string | null,
    settings: DailyNoteSettings,
    today = todayDateString(),
  ): Promise<Reflection | null> {
    const { success, entries, unread, error } = await files.index(vaultPath, settings, today)
    if (!success) throw new Error(error)
    // Several notes may have today's date, but answers are written to this one.
    const own = `${formatDailyNoteName(parseLocalDate(today), settings.dateFormat)}.md`
    if (unread?.some((path) => path.endsWith(`/${own}`))) throw new Error("Today's note could not be read")
    return (entries.find(({ filename }) => filename === own) ?? entries[0])?.reflection ?? null
  },

  async fetchHistory(
    files: DailyNoteFiles,
    vaultPath: string | null,
    settings: DailyNoteSettings,
  ): Promise<DailyNoteEntry[]> {
    const { entries } = await files.index(vaultPath, settings)
    return entries.filter(({ reflection }) => reflection?.response)
  },
}
