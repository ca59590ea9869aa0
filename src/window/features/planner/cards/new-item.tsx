import { Clock, Repeat } from 'lucide-react'
import { useImperativeHandle, useRef, useState, type KeyboardEvent, type Ref } from 'react'
import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { longDayLabel, plannerController, type PlannerBlockType } from '#core/planner/index.ts'
import { tasksController } from '#core/tasks/index.ts'
import { Button, Checkbox, Segments, useBeforeLeaving } from '#core/ui/index.ts'
import { buildQuickAddTaskLine } from '#features/tasks/index.ts'
import { showPlannerError } from '../planner-view.ts'
import { readPlannerCreateKind, writePlannerCreateKind } from '../state/planner-preferences.ts'
import {
  CardLine,
  CardTools,
  kindStyle,
  readTimes,
  TimeRange,
  TypeChoice,
  useTypedRange,
  type Range,
  type Times,
} from './card-parts.tsx'
import type { CreateTarget, OnCardChanged, TypedItem } from './card-target.ts'
import styles from './cards.module.css'
import { RepeatPicker } from './repeat-picker.tsx'

export interface NewItemProps {
  target: CreateTarget
  types: readonly PlannerBlockType[]
  /** Receives what a press beside the card does. */
  pressBeside: Ref<() => void>
  onClose(): void
  /** Closes the card while its item is being saved. */
  onSaving(): void
  onChanged: OnCardChanged
  /** Called with what could not be saved. */
  onRefused(target: CreateTarget): void
  onEditTypes(): void
}

async function createTask(target: CreateTarget, title: string, time: Range | null) {
  const line = buildQuickAddTaskLine({ text: title, tags: [], priority: null, due: null, recurrence: null, time })
  const source = time ? 'planner_create' : 'planner_tasks_row'
  const result = await tasksController.create(line, { event: 'task_quick_add', source }, { date: target.date })
  if (!result.success) throw new Error(result.error || 'Could not add the task')
}

async function createBlock({ date, method }: CreateTarget, { title, tag, rule }: TypedItem, range: Range) {
  const { path, block } = await plannerController.createBlock(date, { ...range, title, tag }, method)
  if (tag) plannerController.typeChanged(tag)
  if (rule && block) await plannerController.makeRecurring(date, path, block, rule).catch(showPlannerError)
}

/** What is to be done in a range that was chosen on the grid: a block, or a task. */
export function NewItem(props: NewItemProps) {
  const { target, types, onClose } = props
  const { date } = target
  const [kind, setKind] = useState(target.typed?.kind ?? target.as ?? readPlannerCreateKind())
  const [title, setTitle] = useState(target.typed?.title ?? '')
  const [typedTimes, setTypedTimes] = useState<Partial<Times>>({})
  const times = useTypedRange(target, typedTimes)
  const [hasNoTime, setNoTime] = useState(target.noTime ?? false)
  const [tag, setTag] = useState(target.typed?.tag ?? null)
  const [rule, setRule] = useState(target.typed?.rule ?? null)
  const titleField = useRef<HTMLTextAreaElement>(null)
  const isTask = kind === 'task'
  const isTimeless = isTask && hasNoTime
  const isEmpty = !title.trim()

  /** What is typed next is for what lies behind the card, so the card doesn't wait for the disk. */
  async function save(range: Range) {
    const typed = { kind, title: title.trim(), tag, rule }
    props.onSaving()
    try {
      const creating = isTask
        ? createTask(target, typed.title, isTimeless ? null : range)
        : createBlock(target, typed, range)
      await finishBeforeLeaving(creating, `"${typed.title}"`)
    } catch (error) {
      showPlannerError(error)
      return props.onRefused({ ...target, ...range, noTime: isTimeless, typed })
    }
    await props.onChanged(null)
  }
  function saveIfComplete() {
    if (isEmpty) return titleField.current?.focus()
    const range = isTimeless ? target : readTimes(times)
    if (range) void finishBeforeLeaving(save({ start: range.start, end: range.end }))
  }
  /** Where the user can't correct the times any more, those that were chosen on the grid count. */
  const saveAnyway = () => save(readTimes(times) ?? { start: target.start, end: target.end })
  useBeforeLeaving(!isEmpty, saveAnyway)
  useImperativeHandle(props.pressBeside, () => (isEmpty ? onClose : saveIfComplete))
  function onKeyDown(event: KeyboardEvent) {
    if (
      event.key !== 'Enter' ||
      event.nativeEvent.isComposing ||
      !(event.target as HTMLElement).matches('input, textarea')
    )
      return
    event.preventDefault()
    saveIfComplete()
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
          {!isTimeless && (
            <TimeRange times={times} onChange={(changed) => setTypedTimes((latest) => ({ ...latest, ...changed }))} />
          )}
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
            onEditTypes={() => {
              if (!isEmpty) void finishBeforeLeaving(saveAnyway())
              props.onEditTypes()
            }}
            onChoose={(id) => {
              setTag(id)
              titleField.current?.focus()
            }}
          />
        </>
      )}
      <footer className={styles.footer}>
        <Button kind="main" disabled={isEmpty} onClick={saveIfComplete}>
          Save
        </Button>
      </footer>
    </div>
  )
}
