import { localDateKey } from '#shared/paths/index.ts'
import { safeFileName } from '#shared/paths/safe-file-name.ts'
import type { MeetingNoteEvent } from '../input-schemas.ts'

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
const two = (value: number) => String(value).padStart(2, '0')

/** Without its suffix. Square brackets would break every link to the note. */
export function meetingNoteName({ title, startAt }: Pick<MeetingNoteEvent, 'title' | 'startAt'>): string {
  const start = new Date(startAt)
  const time = two(start.getHours()) + two(start.getMinutes())
  const name = safeFileName(oneLine(title).replaceAll('[', '(').replaceAll(']', ')'))
  return `Meeting - ${name || 'Untitled meeting'} - ${localDateKey(start)} ${time}`
}

const LONG_DATE = { weekday: 'long', year: 'numeric', month: 'long', day: 'numeric' } as const
const SHORT_TIME = { hour: 'numeric', minute: '2-digit' } as const

/** The note as it is created, with room for the first word at its end. */
export function meetingNoteTemplate(event: MeetingNoteEvent): string {
  if (Number.isNaN(Date.parse(event.startAt))) throw new Error('The event has no valid start')
  const { title, startAt, endAt, allDay, location, conferenceUrl, attendees = [] } = event
  const times = [startAt, ...(endAt ? [endAt] : [])].map((time) => new Date(time).toLocaleTimeString([], SHORT_TIME))
  const names = attendees.map(({ email, displayName }) => displayName || email).filter(Boolean)
  const details = [
    location && `Location: ${oneLine(location)}`,
    conferenceUrl && `Join: ${oneLine(conferenceUrl)}`,
    names.length > 0 && `Attendees: ${names.map(oneLine).join(', ')}`,
  ]
  return [
    `# ${oneLine(title)}`,
    `${new Date(startAt).toLocaleDateString([], LONG_DATE)} - ${allDay ? 'All day' : times.join(' - ')}`,
    ...details.filter(Boolean),
    '## Notes',
    '',
  ].join('\n\n')
}
