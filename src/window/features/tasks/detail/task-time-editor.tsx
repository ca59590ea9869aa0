import { X } from 'lucide-react'
import { useState } from 'react'
import { parseHHMM } from '#core/planner/index.ts'
import { plannedDateOf, tasksController, type TaskInfo } from '#core/tasks/index.ts'
import { IconButton, useDraft } from '#core/ui/index.ts'
import { formatBlockTime, withTaskTime, type TaskTime } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { showTaskError } from '../pickers/change-task.ts'
import styles from './task-detail.module.css'

const END_OF_DAY = 1440

/** Moves the start of a time, which keeps its length. */
function withStart(time: TaskTime | null, start: number | null): TaskTime | null {
  if (start === null) return null
  const length = time && time.end !== null ? time.end - time.start : null
  return { start, end: length === null ? null : Math.min(END_OF_DAY, start + length) }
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
  const textOf = (minutes: number | null | undefined) => (minutes == null ? '' : formatBlockTime(minutes % END_OF_DAY))
  const start = useDraft(textOf(time?.start), (text) => {
    const next = withStart(time, parseHHMM(text))
    void save(next && !time ? { ...next, end: endAhead } : next)
    setEndAhead(null)
  })
  const end = useDraft(textOf(time ? time.end : endAhead), (text) => {
    // Midnight ends the day.
    const chosen = parseHHMM(text) || (text ? END_OF_DAY : null)
    if (time) void save({ ...time, end: chosen })
    // There is no end before there is a start.
    else setEndAhead(chosen)
  })
  return (
    <>
      <dt>Time</dt>
      <dd>
        <div>
          <label className={`field ${styles.time}`}>
            <input type="time" aria-label="Starts at" {...start} />
          </label>
          <span className="hint">to</span>
          <label className={`field ${styles.time}`}>
            <input type="time" aria-label="Ends at" {...end} />
          </label>
          {time && <IconButton icon={X} label="Clear time" className="end" onClick={() => void save(null)} />}
        </div>
        <p className="hint">{time ? 'On the planner at this time' : 'Give it a time to put it on the planner'}</p>
      </dd>
    </>
  )
}
