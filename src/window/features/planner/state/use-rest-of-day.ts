import { useEffect } from 'react'
import { isDoneTask } from '../planner-view.ts'
import { buildDayTimeline, type DayTimelineItem } from './build-day-timeline.ts'
import { usePlanner, type PlannerState } from './use-planner.ts'

interface RestOfDay {
  items: readonly DayTimelineItem[]
  timeFormat: PlannerState['settings']['timeFormat']
  isLoaded: boolean
}

/** What has not ended yet of today, without the planner's grid. */
export function useRestOfDay(): RestOfDay {
  const { today, focused, focusOn, now, settings, isLoaded, dayOf } = usePlanner('right_bar')
  // After midnight.
  useEffect(() => focusOn(today), [focusOn, today])
  const { day, occurrences, events, tasks } = dayOf(focused)
  const items = buildDayTimeline({
    blocks: day.blocks,
    occurrences,
    tasks: tasks.timed.map(({ info, start, end }) => ({
      id: info.task.id,
      start,
      end,
      title: info.title,
      done: isDoneTask(info),
    })),
    events: events.map(({ event, start, end }) => ({
      key: event.eventKey,
      start,
      end,
      title: event.title,
      conferenceUrl: event.conferenceUrl,
    })),
    types: settings.types,
    now,
  })
  return { items, timeFormat: settings.timeFormat, isLoaded }
}
