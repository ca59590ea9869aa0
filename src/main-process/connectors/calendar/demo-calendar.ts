import { readFileSync, statSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { z } from 'zod'
import type { CalendarEvent, CalendarStatus, DayEvent } from '#shared/channels/index.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { isEventOnDay } from './event-days.ts'

const DEMO_ACCOUNT = 'demo@yorv.example'
const VAULT = '$VAULT/'

const required = z.string().min(1)
const text = z.string().catch('')
const optional = required.nullable().catch(null)

const demoPersonSchema = z
  .object({ email: z.unknown(), displayName: z.unknown(), self: z.unknown() })
  .partial()
  .refine(({ email, displayName }) => typeof email === 'string' || typeof displayName === 'string')
  .transform(({ email, displayName, self }) => ({
    email: typeof email === 'string' ? email : '',
    displayName: typeof displayName === 'string' ? displayName : null,
    self: self === true,
  }))

const demoEventSchema = z.object({
  eventKey: required,
  googleEventId: optional,
  seriesId: optional,
  title: required,
  startAt: required,
  endAt: required,
  allDay: z.boolean().catch(false),
  description: text,
  location: text,
  attendees: z
    .array(z.unknown())
    .catch([])
    .transform((people) =>
      people.flatMap((person) => {
        const found = demoPersonSchema.safeParse(person).data
        return found ? [found] : []
      }),
    ),
  conferenceUrl: text,
  calendarId: z.string().catch('demo-calendar'),
  accountEmail: z.string().catch(DEMO_ACCOUNT),
  updatedAt: z.string().catch(() => new Date().toISOString()),
  responseStatus: z.enum(['accepted', 'tentative', 'declined', 'needsAction']).nullable().catch(null),
  notePath: optional,
})
const fixtureSchema = z.object({
  accountEmail: required.optional().catch(undefined),
  lastSyncAt: z.union([z.number(), z.string()]).optional().catch(undefined),
  events: z.array(z.unknown()),
})

type DemoCalendarFixture = z.output<typeof fixtureSchema>

function normalizeDemoCalendarEvent(given: unknown): { event: CalendarEvent; notePath: string | null } | null {
  const event = demoEventSchema.safeParse(given).data
  if (!event) return null
  const { notePath, ...rest } = event
  return { event: { ...rest, googleEventId: event.googleEventId ?? event.eventKey }, notePath }
}

function resolveDemoNotePath(path: string | null, vault: string | null): string | null {
  if (path === null) return null
  if (path.startsWith(VAULT)) return vault && forwardSlashPath(join(vault, path.slice(VAULT.length)))
  return vault && !isAbsolute(path) ? forwardSlashPath(join(vault, path)) : path
}

/** A calendar from a file, for demonstrations. While it is there, it stands in for the connected one. */
export function createDemoCalendar(getPath = () => process.env.YORV_DEMO_CALENDAR_PATH) {
  let read: { path: string; modified: number; fixture: DemoCalendarFixture } | null = null

  function loadDemoCalendarFixture(): DemoCalendarFixture | null {
    const given = getPath()?.trim()
    if (!given) return null
    try {
      const path = resolve(given)
      const modified = statSync(path).mtimeMs
      if (read?.path !== path || read.modified !== modified) {
        read = { path, modified, fixture: fixtureSchema.parse(JSON.parse(readFileSync(path, 'utf8'))) }
      }
      return read.fixture
    } catch (error) {
      console.error('[Calendar] Failed to load demo calendar fixture:', error)
      return null
    }
  }

  return {
    demoCalendarStatus(): (CalendarStatus & { accountEmail: string }) | null {
      const fixture = loadDemoCalendarFixture()
      if (!fixture) return null
      const { accountEmail, lastSyncAt, events } = fixture
      const first = events.map(normalizeDemoCalendarEvent).find((event) => event !== null)
      const syncedAt = typeof lastSyncAt === 'string' ? Date.parse(lastSyncAt) : lastSyncAt
      return {
        connected: true,
        accountEmail: accountEmail ?? first?.event.accountEmail ?? DEMO_ACCOUNT,
        lastSyncAt: syncedAt || Date.now(),
      }
    },
    demoCalendarEventsForDay(date: string, vault: string | null): DayEvent[] | null {
      const fixture = loadDemoCalendarFixture()
      if (!fixture) return null
      return fixture.events.flatMap((given) => {
        const found = normalizeDemoCalendarEvent(given)
        return found && isEventOnDay(found.event, date)
          ? [{ event: found.event, notePath: resolveDemoNotePath(found.notePath, vault) }]
          : []
      })
    },
  }
}
