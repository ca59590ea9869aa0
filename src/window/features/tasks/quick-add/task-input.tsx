import { Calendar, Check, Clock, Flag, Plus, Repeat } from 'lucide-react'
import { useEffect, useRef, useState, type CSSProperties, type KeyboardEvent } from 'react'
import { formatPlannerRange, formatPlannerTime, usePlannerTimeFormat } from '#core/planner/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { relativeDateLabel } from '#core/tasks/index.ts'
import { Chip, Dot, Icon, IconButton, Keys, Menu } from '#core/ui/index.ts'
import type { DbTaskPriority } from '#shared/markdown/index.ts'
import { Spot } from '../pickers/status-icons.ts'
import { PRIORITY_TINTS } from '../pickers/task-choices.ts'
import { TaskDatePicker } from '../pickers/task-date-picker.tsx'
import styles from './task-input.module.css'
import type { UnsavedTask } from './unsaved-tasks.ts'
import { useTaskDraft, type TypedTask } from './use-task-draft.ts'

export interface TaskInputProps {
  variant?: 'default' | 'compact'
  placeholder?: string
  autoFocus?: boolean
  /** Replaces the text whenever it changes. */
  initialValue?: string
  /** Shows the key "n" while the field has no focus. */
  showKeyHint?: boolean
  /** The field stands in a card that Escape closes. Elsewhere Escape only leaves the field. */
  isInCard?: boolean
  /** Keeps what is typed until it is a task, also while the field is not on screen. */
  unsaved?: UnsavedTask
  /** `addTypedTask` in most places. When it fails, the field shows the error and has its text back. */
  onCommit(fields: TypedTask): Promise<{ success: boolean; error?: string }>
}

const PRIORITIES: { value: DbTaskPriority | null; label: string }[] = [
  { value: 'urgent', label: 'Urgent' },
  { value: 'high', label: 'High' },
  { value: 'medium', label: 'Medium' },
  { value: 'low', label: 'Low' },
  { value: null, label: 'No priority' },
]

function FieldChips({ priority, due, isSomeday, time, recurrence, tags }: TypedTask) {
  const timeFormat = usePlannerTimeFormat()
  return (
    <div className={styles.chips}>
      {priority && (
        <Chip>
          <Dot tint={PRIORITY_TINTS[priority]} />
          {priority}
        </Chip>
      )}
      {due && <Chip icon={Calendar}>{relativeDateLabel(due).toLowerCase()}</Chip>}
      {isSomeday && <Chip icon={Calendar}>someday</Chip>}
      {time && (
        <Chip icon={Clock}>
          {time.end === null
            ? formatPlannerTime(time.start, timeFormat)
            : formatPlannerRange(time.start, time.end, timeFormat)}
        </Chip>
      )}
      {recurrence && <Chip icon={Repeat}>{recurrence.toLowerCase()}</Chip>}
      {tags.map((tag, index) => (
        <Chip key={index}>#{tag.toLowerCase()}</Chip>
      ))}
    </div>
  )
}

interface KeyHintProps {
  isCaptured: boolean
  /** The field or one of its menus has the focus. */
  isActive: boolean
  isEmpty: boolean
  showKeyHint: boolean
}

/** What Enter would do, or the key that leads into the field. */
function KeyHint({ isCaptured, isActive, isEmpty, showKeyHint }: KeyHintProps) {
  if (isCaptured)
    return (
      <span className={styles.state} role="status">
        <Icon of={Check} /> captured
      </span>
    )
  if (isNativeMobile()) return null
  if (isActive) return isEmpty ? null : <Keys>↵ add</Keys>
  return showKeyHint && <Keys>n</Keys>
}

/** One line in which a task is typed in plain words. Its parent creates the task. */
export function TaskInput(props: TaskInputProps) {
  const { variant = 'default', placeholder = 'Read Atomic Habits tomorrow !high #reading' } = props
  const { autoFocus = false, initialValue = '', showKeyHint = false, isInCard = false, unsaved, onCommit } = props
  const task = useTaskDraft({ initialValue, unsaved, onCommit })
  const { priority, due } = task.fields
  const [isFocused, setFocused] = useState(false)
  const [picker, setPicker] = useState<{ kind: 'priority' | 'date'; anchor: HTMLElement } | null>(null)
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (autoFocus) input.current?.focus()
  }, [autoFocus])

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      if (!task.isEmpty) void task.commit()
    } else if (event.key === 'Escape') {
      task.discard()
      if (isInCard) return
      event.preventDefault()
      input.current?.blur()
    }
  }

  const toggle = (kind: 'priority' | 'date') => (event: React.MouseEvent<HTMLElement>) => {
    const anchor = event.currentTarget
    setPicker((open) => (open?.kind === kind ? null : { kind, anchor }))
  }
  const closePicker = () => setPicker(null)
  return (
    <div
      className={`field ${styles.input} ${variant === 'compact' ? styles.compact : ''}`}
      onClick={(event) => event.target === event.currentTarget && input.current?.focus()}
    >
      <Icon of={Plus} />
      <input
        ref={input}
        data-task-input
        aria-label={placeholder}
        placeholder={placeholder}
        value={task.text}
        // An empty field is aligned as its placeholder.
        dir={task.text ? 'auto' : undefined}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => task.write(target.value)}
        onKeyDown={onKeyDown}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
      <TaskIconButton
        icon={Flag}
        label="Set priority"
        active={priority !== null || picker?.kind === 'priority'}
        tint={priority ? PRIORITY_TINTS[priority] : undefined}
        onClick={toggle('priority')}
      />
      <TaskIconButton
        icon={Calendar}
        label="Set due date"
        active={due !== null || picker?.kind === 'date'}
        onClick={toggle('date')}
      />
      <KeyHint
        isCaptured={task.isCaptured}
        isActive={isFocused || picker !== null}
        isEmpty={task.isEmpty}
        showKeyHint={showKeyHint}
      />
      {task.hasDetails && <FieldChips {...task.fields} />}
      {picker?.kind === 'date' && (
        <TaskDatePicker
          anchor={picker.anchor}
          onClose={closePicker}
          atEnd
          value={due}
          onChange={(date, isSomeday) => task.choose({ due: date, isSomeday })}
        />
      )}
      {picker?.kind === 'priority' && (
        <Menu
          at={picker.anchor}
          onClose={closePicker}
          entries={PRIORITIES.map(({ value, label }) => ({
            label,
            icon: Spot,
            tint: PRIORITY_TINTS[value ?? 'none'],
            checked: value === priority,
            radio: true,
            run: () => task.choose({ priority: value }),
          }))}
        />
      )}
    </div>
  )
}

interface TaskIconButtonProps {
  icon: typeof Flag
  label: string
  active: boolean
  tint?: string
  onClick(event: React.MouseEvent<HTMLElement>): void
}

const TaskIconButton = ({ icon, label, active, tint, onClick }: TaskIconButtonProps) => (
  <IconButton
    icon={icon}
    label={label}
    pressed={active}
    style={tint ? ({ '--tint': tint } as CSSProperties) : undefined}
    // The text box keeps the focus.
    onMouseDown={(event) => event.preventDefault()}
    onClick={onClick}
  />
)
