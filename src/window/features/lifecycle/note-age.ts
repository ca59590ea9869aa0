import { translate } from '#core/language/index.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { DAY_MS } from '#shared/paths/index.ts'

/** A copied file is younger than its text. */
export const createdTime = ({ created, modified }: Pick<NoteRecord, 'created' | 'modified'>): number =>
  Math.min(+created, +(modified || created))

/** A time that is still to come counts as today. */
export const daysSince = (time: number, now = Date.now()): number => Math.max(0, Math.floor((now - time) / DAY_MS))

export const daysSinceCreated = (note: NoteRecord, now?: number): number => daysSince(createdTime(note), now)

export function formatDaysAgo(days: number): string {
  if (days === 0) return translate('common:today')
  return days === 1 ? translate('common:yesterday') : translate('common:daysAgo', { count: days })
}
