import { localDateKey, safeFileName } from '#shared/paths/index.ts'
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

const longDate = new Intl.DateTimeFormat(undefined, { weekday: 'long', year: 'numeric', month: 'long', day: 'numeric' })
const shortTime = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })

/** The note as it is created, with room for the first word at its end. */
export function meetingNoteTemplate(event: MeetingNoteEvent): string {
  const { title, startAt, endAt, allDay, location, conferenceUrl, attendees = [] } = event
  const times = [startAt, ...(endAt ? [endAt] : [])].map((time) => shortTime.format(new Date(time)))
  const names = attendees.map(({ email, displayName }) => displayName || email).filter(Boolean)
  const details = [
    location && `Location: ${oneLine(location)}`,
    conferenceUrl && `Join: ${oneLine(conferenceUrl)}`,
    names.length > 0 && `Attendees: ${names.map(oneLine).join(', ')}`,
  ]
  return [
    `# ${oneLine(title)}`,
    `${longDate.format(new Date(startAt))} - ${allDay ? 'All day' : times.join(' - ')}`,
    ...details.filter(Boolean),
    '## Notes',
    '',
  ].join('\n\n')
}
