import { useEffect, useState } from 'react'
import { useClock } from '#core/lib/index.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import type { CalendarEvent } from '#shared/channels/calendar.ts'
import { hasPassed, todayDateString } from '#shared/paths/index.ts'

type Meeting = Pick<CalendarEvent, 'title' | 'startAt' | 'endAt' | 'conferenceUrl'>

const TODAY_EVENTS_MIN_RELOAD_MS = 30_000

export function normalizeConferenceUrl(url = ''): string {
  const text = url.trim()
  return !text || /^https?:\/\//i.test(text) ? text : `https://${text}`
}

export const findMeetingNow = (events: readonly Meeting[], now = Date.now()): Meeting | undefined =>
  events.find(
    ({ conferenceUrl, startAt, endAt }) =>
      normalizeConferenceUrl(conferenceUrl) && Date.parse(startAt) <= now && now < Date.parse(endAt),
  )

async function loadEvents(): Promise<Meeting[]> {
  const answer = await findAppBridge()?.calendarGetEventsForDate?.(todayDateString())
  return answer?.connected ? answer.events.map(({ event }) => event) : []
}

/**
 * Returns the meeting that can be joined now. The calendar is read when the window gets the focus, and the clock is
 * looked at each minute.
 */
export function useMeetingNow(): Meeting | undefined {
  const [events, setEvents] = useState<Meeting[]>([])
  useEffect(() => {
    let loadedAt = 0
    let isGone = false
    function load() {
      loadedAt = Date.now()
      loadEvents().then(
        (next) => !isGone && setEvents(next),
        (error: unknown) => console.error('[rightBar] failed to load calendar events', error),
      )
    }
    const lookAgain = () => !document.hidden && hasPassed(TODAY_EVENTS_MIN_RELOAD_MS, loadedAt) && load()
    load()
    const unsubscribe = onWindowEvent('calendar-changed', load)
    addEventListener('focus', lookAgain)
    document.addEventListener('visibilitychange', lookAgain)
    return () => {
      isGone = true
      unsubscribe()
      removeEventListener('focus', lookAgain)
      document.removeEventListener('visibilitychange', lookAgain)
    }
  }, [])
  const place = useClock(() => events.indexOf(findMeetingNow(events)!))
  return events[place]
}
