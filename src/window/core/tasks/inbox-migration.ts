import {
  formatTaskLine,
  normalizeTaskText,
  parseTaskLine,
  TASK_STATUS_SYMBOLS,
  toOneLine,
  withGlobalFilter,
  type DbTaskStatus,
} from '#shared/markdown/index.ts'
import { localDateKey } from '#shared/paths/index.ts'
import type { ActionItem } from '#shared/tasks/index.ts'
import { insertTaskUnderHeading } from './note-lines.ts'

export const TASK_INBOX = 'Task Inbox'

const NEW_INBOX = `# ${TASK_INBOX}

Tasks you captured before Yorv kept tasks in your notes. Move them anywhere.
`

/** SQLite writes UTC without saying so. */
const dayOf = (moment: string) =>
  localDateKey(new Date(/^\S+ \S+$/.test(moment) ? `${moment.replace(' ', 'T')}Z` : moment))

/** Returns the line of a task, or null if its row has no text. */
function legacyInboxTaskLine({ status, text, completed_at }: ActionItem, globalFilter: string): string | null {
  const known: DbTaskStatus = status === 'migrated' ? 'open' : status
  const parsed = parseTaskLine(`- [${TASK_STATUS_SYMBOLS[known]}] ${toOneLine(text)}`)
  if (!parsed?.description) return null
  const dateFor = (finished: DbTaskStatus, written: string | null) =>
    status === finished ? (written ?? (completed_at && dayOf(completed_at))) : null
  const { fields } = parsed
  const dates = { done: dateFor('done', fields.done), cancelled: dateFor('cancelled', fields.cancelled) }
  const description = withGlobalFilter(parsed.description, globalFilter)
  return formatTaskLine({ ...parsed, description, fields: { ...fields, ...dates } })
}

const identityOf = (line: string) => {
  const parsed = parseTaskLine(line)
  return parsed ? [normalizeTaskText(parsed.description)] : []
}

/** Adds the tasks that the note doesn't have yet. The content is null if there are none. */
export function planInboxMigration(
  rows: readonly ActionItem[],
  text: string | null,
  globalFilter: string,
): { content: string | null; added: number } {
  const known = new Set((text ?? '').split('\n').flatMap(identityOf))
  let content = text ?? NEW_INBOX
  let added = 0
  for (const row of rows) {
    const line = legacyInboxTaskLine(row, globalFilter)
    const [identity] = line ? identityOf(line) : []
    if (!line || identity === undefined || known.has(identity)) continue
    known.add(identity)
    content = insertTaskUnderHeading(content, line).content
    added++
  }
  return { content: added ? content : null, added }
}
