import { useCallback, useEffect, useState } from 'react'
import { create } from 'zustand'
import { createNewestOnly } from '#core/lib/index.ts'
import { EMPTY_CALENDAR_STATE, plannerController, type PlannerCalendarState } from '#core/planner/index.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { hasPassed } from '#shared/paths/index.ts'
import { CALENDAR_REFRESH_MS } from '../planner-view.ts'
import { useLatest } from './use-latest.ts'

function createCalendarLoader() {
  const useCalendar = create(() => ({ calendar: EMPTY_CALENDAR_STATE, isBusy: false, answeredAt: 0 }))
  const startLoad = createNewestOnly()
  return {
    useCalendar,
    /** Null when the calendar didn't answer, or when another load has begun since. */
    async load(dates: readonly string[], withCache: boolean): Promise<PlannerCalendarState | null> {
      const isNewest = startLoad()
      const read = (source: 'cache' | 'live') => plannerController.loadEvents(dates, source).catch(() => null)
      if (withCache) {
        const cached = await read('cache')
        if (!isNewest()) return null
        if (cached) useCalendar.setState({ calendar: cached })
      }
      useCalendar.setState({ isBusy: true })
      const live = await read('live')
      if (!isNewest()) return null
      useCalendar.setState({ isBusy: false, ...(live && { calendar: live, answeredAt: Date.now() }) })
      return live
    },
  }
}

/** The events of these dates. `onLive` hears of every fresh answer of the connected calendar. */
export function usePlannerCalendar(
  dates: readonly string[],
  onLive: (calendar: PlannerCalendarState) => Promise<void>,
) {
  const [{ useCalendar, load }] = useState(createCalendarLoader)
  const { calendar, isBusy } = useCalendar()
  const latest = useLatest({ dates, onLive })
  const loadCalendar = useCallback(
    async (withCache: boolean): Promise<void> => {
      const live = await load(latest.current.dates, withCache)
      if (live?.connected && !live.fromCache) await latest.current.onLive(live)
    },
    [load, latest],
  )

  const shown = dates.join()
  useEffect(() => void loadCalendar(true), [loadCalendar, shown])
  useEffect(() => {
    const refresh = () => {
      if (hasPassed(CALENDAR_REFRESH_MS, useCalendar.getState().answeredAt)) void loadCalendar(false)
    }
    const unsubscribe = onWindowEvent('calendar-changed', () => void loadCalendar(false))
    addEventListener('focus', refresh)
    return () => {
      unsubscribe()
      removeEventListener('focus', refresh)
    }
  }, [useCalendar, loadCalendar])
  return { calendar, isBusy, loadCalendar }
}
