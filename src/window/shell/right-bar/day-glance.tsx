import { CalendarDays } from 'lucide-react'
import { useTaskGroups, useTaskInfos, type TaskInfo, type TaskSection } from '#core/tasks/index.ts'
import { Button } from '#core/ui/index.ts'
import { once } from '#core/lib/once.ts'
import { parseLocalDate } from '#shared/paths/index.ts'
import { openDailyNote } from '../commands/actions.ts'
import { AddTask } from './add-task.tsx'
import { TaskRail } from './task-rail.tsx'

const weekday = once(() => new Intl.DateTimeFormat(undefined, { weekday: 'long' }))
const day = once(() => new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'long' }))

/** What has an hour comes first and in its order, the rest whenever there is time. */
function plannedSections(infos: readonly TaskInfo[]): TaskSection[] {
  const timed = infos.filter(({ time }) => time).sort((one, other) => one.time!.start - other.time!.start)
  const rest = infos.filter(({ time }) => !time)
  return [
    { key: 'timed', label: null, items: timed },
    { key: 'rest', label: timed.length ? 'Any time' : null, items: rest },
  ].filter(({ items }) => items.length > 0)
}

/** The day in short, while the planner isn't part of the program. */
export function DayGlance() {
  const { ctx } = useTaskInfos()
  const { sections } = useTaskGroups('today')
  const planned = plannedSections(sections.flatMap(({ items }) => items))
  const date = parseLocalDate(ctx.today)
  return (
    <>
      <div className="content">
        <header className="day">
          <b>{weekday().format(date)}</b>
          <span className="number">{day().format(date)}</span>
        </header>
        {planned.length > 0 ? (
          <TaskRail view="today" sections={planned} today={ctx.today} />
        ) : (
          <p className="quiet">Nothing planned. Tasks with today's date show up here.</p>
        )}
        <Button kind="plain" icon={CalendarDays} onClick={() => void openDailyNote()}>
          Open today's note
        </Button>
      </div>
      <AddTask placeholder="Add to today's note" telemetry={{ event: 'task_quick_add', source: 'right_bar_today' }} />
    </>
  )
}
