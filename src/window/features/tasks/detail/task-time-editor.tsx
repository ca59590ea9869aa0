import { X } from 'lucide-react'
import { useState, type ComponentProps } from 'react'
import { TimeField, useTypedTime, type TypedTime } from '#core/planner/time-field.tsx'
import { plannedDateOf, tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { IconButton, isLeftForNow, leaveOnEnter, useBeforeLeaving } from '#core/ui/index.ts'
import { END_OF_DAY, withTaskTime, type TaskTime } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { showTaskError } from '../pickers/change-task.ts'

/** Moves the start of a time, which keeps its length. */
function withStart(time: TaskTime | null, start: number | null): TaskTime | null {
  if (start === null) return null
  const length = time && time.end !== null ? time.end - time.start : null
  return { start, end: length === null ? null : Math.min(END_OF_DAY, start + length) }
}

interface DraftTimeProps extends Pick<ComponentProps<typeof TimeField>, 'label' | 'start'> {
  minutes: number | null
  /** Called with null when the field was emptied. */
  onDone(minutes: number | null): unknown
}

/** A time that counts when its field is left. A text that is no time doesn't count. */
function DraftTime({ label, minutes, start, onDone }: DraftTimeProps) {
  const timeOf = useTypedTime()
  const [typed, setTyped] = useState<TypedTime | null>(null)
  function finish() {
    setTyped(null)
    const isRead = typed && (typed.minutes !== null || !typed.text.trim())
    return isRead && typed.minutes !== minutes && onDone(typed.minutes)
  }
  useBeforeLeaving(typed !== null, finish)
  return (
    <span onBlur={(event) => isLeftForNow(event) || void finish()} onKeyDown={leaveOnEnter}>
      <TimeField label={label} start={start} value={typed ?? timeOf(minutes)} onChange={setTyped} />
    </span>
  )
}

export function TaskTimeEditor({ info }: { info: TaskInfo }) {
  const { time, description } = info
  const [endAhead, setEndAhead] = useState<number | null>(null)
  async function save(next: TaskTime | null) {
    const planned = plannedDateOf(info)
    const wanted = next && next.end !== null && next.end <= next.start ? { ...next, end: null } : next
    try {
      // Without a time, a task needs no day either.
      if (!wanted && !planned) {
        await tasksController.mutate(info.task.id, { text: withTaskTime(description, null) }, undefined, 'task_detail')
      } else await tasksController.schedule(info, { date: planned ?? todayDateString(), time: wanted }, 'detail')
    } catch (error) {
      console.error('[TaskDetail] time change failed:', error)
      showTaskError(error)
    }
  }
  function saveStart(start: number | null) {
    const next = withStart(time, start)
    setEndAhead(null)
    return save(next && !time ? { ...next, end: endAhead } : next)
  }
  function saveEnd(end: number | null) {
    if (time) return save({ ...time, end })
    // There is no end before there is a start.
    setEndAhead(end)
  }
  return (
    <>
      <dt>Time</dt>
      <dd>
        <div>
          <DraftTime label="Starts at" minutes={time?.start ?? null} onDone={saveStart} />
          <span className="hint">to</span>
          <DraftTime
            label="Ends at"
            minutes={time ? time.end : endAhead}
            start={time?.start ?? null}
            onDone={saveEnd}
          />
          {time && <IconButton icon={X} label="Clear time" className="end" onClick={() => void save(null)} />}
        </div>
        <p className="hint">{time ? 'On the planner at this time' : 'Give it a time to put it on the planner'}</p>
      </dd>
    </>
  )
}
