interface CalendarPerson {
  email: string
  displayName?: string | null
  /** The signed-in user. */
  self: boolean
}

/** A calendar event; each date of a series is a separate one. */
export interface CalendarEvent {
  /** Stays the same when the event is moved to another time. */
  eventKey: string
  googleEventId: string
  seriesId?: string | null
  title: string
  /** ISO times; an all-day event starts and ends at local midnight. */
  startAt: string
  endAt: string
  allDay: boolean
  description: string
  location: string
  attendees: CalendarPerson[]
  /** Empty if the event has no video call. */
  conferenceUrl: string
  calendarId: string
  accountEmail: string
  updatedAt: string
  responseStatus?: 'accepted' | 'tentative' | 'declined' | 'needsAction' | null
}

export interface DayEvent {
  event: CalendarEvent
  /** The note created for the meeting. */
  notePath?: string | null
}

export interface DayEventsAnswer {
  connected: boolean
  events: DayEvent[]
  error?: string
}

export interface CalendarDays {
  connected: boolean
  /** Dates as YYYY-MM-DD. */
  days: { date: string; events: DayEvent[] }[]
  fetchedAt?: number | null
  fromCache: boolean
  /** Google refuses the stored sign-in, and the user has neither connected nor disconnected the calendar since. */
  needsSignIn?: boolean
  error?: string
}

export interface CalendarRange {
  start: string
  end: string
  source: 'live' | 'cache'
}

export interface CalendarStatus extends Pick<CalendarDays, 'needsSignIn'> {
  connected: boolean
  accountEmail?: string | null
  lastSyncAt?: number | null
}
