import { z } from 'zod'
import { DAY_MS } from '#shared/paths/index.ts'
import { nonEmptyStringSchema } from '../channels/index.ts'

const text = z.string()

/** Also accepts unknown fields, since the event is passed on unchanged. */
export const meetingNoteEventSchema = z.looseObject({
  eventKey: nonEmptyStringSchema,
  title: text,
  startAt: text,
  endAt: text.optional(),
  allDay: z.boolean().optional(),
  calendarId: text,
  accountEmail: text,
  description: text.optional(),
  location: text.optional(),
  conferenceUrl: text.optional(),
  attendees: z
    .array(
      z.looseObject({
        email: text,
        displayName: text.nullish(),
        name: text.optional(),
        responseStatus: text.optional(),
      }),
    )
    .optional(),
  meetLink: text.optional(),
  htmlLink: text.optional(),
  isAllDay: z.boolean().optional(),
  status: text.optional(),
  organizer: z.looseObject({ email: text, name: text.optional() }).optional(),
})
export type MeetingNoteEvent = z.output<typeof meetingNoteEventSchema>

export const isoDateSchema = text.regex(/^\d{4}-\d{2}-\d{2}$/)
const longestRange = 42 * DAY_MS
export const calendarRangeSchema = z
  .object({ start: isoDateSchema, end: isoDateSchema, source: z.enum(['cache', 'live']) })
  .refine(({ start, end }) => start <= end && Date.parse(end) - Date.parse(start) <= longestRange, 'invalid range')

export const connectorCredentialsSchema = z.object({
  providerId: nonEmptyStringSchema,
  clientId: text,
  clientSecret: text,
})

/** Each tool checks its own arguments. */
export const toolCallSchema = z.object({ name: nonEmptyStringSchema, args: z.unknown().optional() })
