import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import {
  noteTitleFromPath,
  openTaskSource,
  plannedDateOf,
  relativeDayLabel,
  tasksController,
  type TaskInfo,
  type TaskSection,
  type TaskView,
} from '#core/tasks/index.ts'
import { Checkbox, Icon } from '#core/ui/index.ts'
import { withTaskTime } from '#shared/markdown/index.ts'

/** The tick is seen before the task leaves the list. */
const TICK_MS = 300

const isFinished = ({ type }: TaskInfo) => type === 'DONE' || type === 'CANCELLED'

interface TaskRowProps {
  info: TaskInfo
  showNote: boolean
  today: string
}

function TaskRow({ info, showNote, today }: TaskRowProps) {
  const [isTicked, setTicked] = useState(false)
  const { task, title, time, overdue } = info
  function tick(done: boolean) {
    if (isTicked) return
    if (!done) return void tasksController.toggle(task.id, false, 'task_list')
    setTicked(true)
    setTimeout(() => void tasksController.toggle(task.id, true, 'task_list').finally(() => setTicked(false)), TICK_MS)
  }
  const date = plannedDateOf(info)
  const when = date === today ? withTaskTime('', time).trim() : relativeDayLabel(date, isFinished(info))
  const done = isTicked || isFinished(info)
  return (
    <li className={`right-bar-task ${done ? 'done' : ''}`}>
      <Checkbox
        className="started"
        label={title}
        checked={done}
        some={!done && info.type === 'IN_PROGRESS'}
        onChange={tick}
      />
      <button type="button" dir="auto" onClick={() => openTaskSource(task)}>
        {title}
      </button>
      {when && <span className={`when ${overdue ? 'late' : ''}`}>{when}</span>}
      {showNote && <small className="cut">{noteTitleFromPath(task.note_path)}</small>}
    </li>
  )
}

/** Long lists are drawn in steps: nobody reads ten thousand tasks beside a note. */
const STEP = 100

interface ShownSection extends TaskSection {
  isFolded: boolean
}

/** At most so many tasks, taken from the first open sections on. */
function firstTasks(sections: readonly TaskSection[], folded: ReadonlySet<string>, most: number): ShownSection[] {
  let left = most
  const shown = sections.map((section) => {
    const isFolded = Boolean(section.collapsible) && folded.has(section.key)
    const items = isFolded ? [] : section.items.slice(0, left)
    left -= items.length
    return { ...section, items, isFolded }
  })
  return shown.filter(({ items, isFolded }) => isFolded || items.length > 0)
}

const countOf = (sections: readonly TaskSection[]) => sections.reduce((sum, { items }) => sum + items.length, 0)

interface TaskRailProps {
  view: TaskView
  sections: readonly TaskSection[]
  today: string
  limit?: number
}

export function TaskRail({ view, sections, today, limit }: TaskRailProps) {
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set(['finished', 'older']))
  const [most, setMost] = useState(STEP)
  const shown = firstTasks(sections, folded, limit ?? most)
  const fold = (key: string) => {
    const next = new Set(folded)
    if (!next.delete(key)) next.add(key)
    setFolded(next)
  }
  return (
    <>
      {shown.map(({ key, label, items, collapsible, isFolded }) => (
        <section key={key}>
          {label && !collapsible && <div className="group caption">{label}</div>}
          {label && collapsible && (
            <button type="button" className="group caption fold" aria-expanded={!isFolded} onClick={() => fold(key)}>
              <span className="cut">{label}</span>
              {!isFolded && <span className="number">{items.length}</span>}
              <Icon of={ChevronRight} className="turn" />
            </button>
          )}
          <ul>
            {items.map((info) => (
              <TaskRow key={info.task.id} info={info} today={today} showNote={view === 'today' || key === 'older'} />
            ))}
          </ul>
        </section>
      ))}
      {!limit && countOf(shown) === most && (
        <button type="button" className="row" onClick={() => setMost(most + STEP)}>
          Show more
        </button>
      )}
    </>
  )
}
