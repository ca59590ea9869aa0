import { Clock, Repeat } from 'lucide-react'
import { useRef, useState, type KeyboardEvent } from 'react'
import { longDayLabel, plannerController, type PlannerBlockType } from '#core/planner/index.ts'
import { tasksController } from '#core/tasks/index.ts'
import { Button, Checkbox, Segments } from '#core/ui/index.ts'
import { buildQuickAddTaskLine } from '#features/tasks/index.ts'
import { showPlannerError } from '../planner-view.ts'
import { readPlannerCreateKind, writePlannerCreateKind } from '../state/planner-preferences.ts'
import { CardLine, CardTools, kindStyle, readTimes, TimeRange, TypeChoice } from './card-parts.tsx'
import type { CreateTarget, OnCardChanged } from './card-target.ts'
import styles from './cards.module.css'
import { RepeatPicker } from './repeat-picker.tsx'
import { useTimeText } from './time-field.tsx'

interface NewItemProps {
  target: CreateTarget
  types: readonly PlannerBlockType[]
  onClose(): void
  onChanged: OnCardChanged
  onEditTypes(): void
}

type Range = { start: number; end: number }

async function createTask(target: CreateTarget, title: string, time: Range | null) {
  const line = buildQuickAddTaskLine({ text: title, tags: [], priority: null, due: null, recurrence: null, time })
  const source = time ? 'planner_create' : 'planner_tasks_row'
  const result = await tasksController.create(line, { event: 'task_quick_add', source }, { date: target.date })
  if (!result.success) throw new Error(result.error || 'Could not add the task')
}

/** What is to be done in a range that was chosen on the grid: a block, or a task. */
export function NewItem({ target, types, onClose, onChanged, onEditTypes }: NewItemProps) {
  const { date, method } = target
  const [kind, setKind] = useState(target.as ?? readPlannerCreateKind())
  const [title, setTitle] = useState('')
  const timeText = useTimeText()
  const [times, setTimes] = useState({ start: timeText(target.start), end: timeText(target.end) })
  const [hasNoTime, setNoTime] = useState(target.noTime ?? false)
  const [tag, setTag] = useState<string | null>(null)
  const [rule, setRule] = useState<string | null>(null)
  const [isSaving, setSaving] = useState(false)
  const titleField = useRef<HTMLTextAreaElement>(null)
  const isTask = kind === 'task'

  async function save() {
    const text = title.trim()
    if (isSaving) return
    if (!text) return titleField.current?.focus()
    const range = isTask && hasNoTime ? null : readTimes(times)
    if (!range && !(isTask && hasNoTime)) return
    setSaving(true)
    let added: Awaited<ReturnType<typeof plannerController.createBlock>> | undefined
    try {
      if (isTask) await createTask(target, text, range)
      else if (range) added = await plannerController.createBlock(date, { ...range, title: text, tag }, method)
    } catch (error) {
      // The card stays, with what was typed.
      showPlannerError(error)
      return setSaving(false)
    }
    if (!isTask && tag) plannerController.typeChanged(tag)
    if (rule && added?.block)
      await plannerController.makeRecurring(date, added.path, added.block, rule).catch(showPlannerError)
    await onChanged(null)
  }
  function onKeyDown(event: KeyboardEvent) {
    if (
      event.key !== 'Enter' ||
      event.nativeEvent.isComposing ||
      !(event.target as HTMLElement).matches('input, textarea')
    )
      return
    event.preventDefault()
    void save()
  }
  function chooseKind(next: 'event' | 'task') {
    setKind(next)
    writePlannerCreateKind(next)
    plannerController.createKindChanged(next)
    titleField.current?.focus()
  }

  return (
    <div
      className={styles.item}
      style={isTask ? undefined : kindStyle(types.find(({ id }) => id === tag))}
      onKeyDown={onKeyDown}
    >
      <CardTools onClose={onClose}>
        <Segments
          label="Create"
          value={kind}
          onChange={chooseKind}
          choices={[
            { value: 'event', label: 'Event' },
            { value: 'task', label: 'Task' },
          ]}
        />
      </CardTools>
      <CardLine head>
        <textarea
          rows={1}
          ref={titleField}
          data-first
          className={styles.title}
          aria-label={isTask ? 'Task' : 'Block title'}
          placeholder="Add title"
          dir="auto"
          value={title}
          onChange={(event) => setTitle(event.target.value)}
        />
      </CardLine>
      <CardLine icon={Clock}>
        <div className={styles.flow}>
          <span className={styles.date}>{longDayLabel(date)}</span>
          {!(isTask && hasNoTime) && <TimeRange times={times} onChange={setTimes} />}
        </div>
        {isTask && (
          <>
            <label className={styles.flow}>
              <Checkbox label="No time, just this day" checked={hasNoTime} onChange={setNoTime} />
              No time, just this day
            </label>
            <p className="hint">Goes in this day's note as a task: it shows in Today and can be ticked off.</p>
          </>
        )}
      </CardLine>
      {!isTask && (
        <>
          <CardLine icon={Repeat}>
            <RepeatPicker date={date} value={rule} onChange={setRule} />
          </CardLine>
          <TypeChoice
            types={types}
            chosen={tag}
            onEditTypes={onEditTypes}
            onChoose={(id) => {
              setTag(id)
              titleField.current?.focus()
            }}
          />
        </>
      )}
      <footer className={styles.footer}>
        <Button kind="main" disabled={isSaving || !title.trim()} onClick={() => void save()}>
          Save
        </Button>
      </footer>
    </div>
  )
}
