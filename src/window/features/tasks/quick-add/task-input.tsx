import { Calendar, Check, Clock, Flag, Plus, Repeat } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type CSSProperties, type KeyboardEvent } from 'react'
import { formatPlannerRange, formatPlannerTime, usePlannerTimeFormat } from '#core/planner/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { firstOccurrence, relativeDateLabel } from '#core/tasks/index.ts'
import { Chip, Dot, Icon, IconButton, Keys, Menu } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { DbTaskPriority } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { Spot } from '../pickers/status-icons.ts'
import { PRIORITY_TINTS } from '../pickers/task-choices.ts'
import { TaskDatePicker } from '../pickers/task-date-picker.tsx'
import { parseQuickAdd, type QuickAddFields } from './parse-quick-add.ts'
import styles from './task-input.module.css'

export interface TaskInputProps {
  variant?: 'default' | 'compact'
  placeholder?: string
  autoFocus?: boolean
  /** Replaces the text whenever it changes. */
  initialValue?: string
  /** Shows the key "n" while the field has no focus. */
  showKeyHint?: boolean
  /** Called with all that is typed and not yet a task. */
  onText?(text: string): void
  /** `tasksController.create` in most places. When it fails, the field shows the error and has its text back. */
  onCommit(fields: QuickAddFields): Promise<{ success: boolean; error?: string }>
}

interface Draft {
  text: string
  /** Chosen in a menu, these count more than the text; null means none. */
  priority?: DbTaskPriority | null
  due?: string | null
}

const CAPTURED_MS = 180

const PRIORITIES: { value: DbTaskPriority | null; label: string }[] = [
  { value: 'urgent', label: 'Urgent' },
  { value: 'high', label: 'High' },
  { value: 'medium', label: 'Medium' },
  { value: 'low', label: 'Low' },
  { value: null, label: 'No priority' },
]

function readDraft({ text, priority, due }: Draft): QuickAddFields {
  const { noDate, ...fields } = parseQuickAdd(text)
  // Without a date, a repeating task would come back on the same day whenever it is done.
  const first = fields.recurrence && !noDate ? firstOccurrence(fields.recurrence, todayDateString()) : null
  return {
    ...fields,
    priority: priority === undefined ? fields.priority : priority,
    due: due === undefined ? (fields.due ?? first) : due,
  }
}

function FieldChips({ priority, due, time, recurrence, tags }: QuickAddFields) {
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

/** One line in which a task is typed in plain words. Its parent creates the task. */
export function TaskInput(props: TaskInputProps) {
  const { variant = 'default', placeholder = 'Read Atomic Habits tomorrow !high #reading' } = props
  const { autoFocus = false, initialValue = '', showKeyHint = false, onText, onCommit } = props
  const [draft, setDraft] = useState<Draft>({ text: initialValue })
  const [initial, setInitial] = useState(initialValue)
  const [isFocused, setFocused] = useState(false)
  const [isCaptured, setCaptured] = useState(false)
  const [picker, setPicker] = useState<{ kind: 'priority' | 'date'; anchor: HTMLElement } | null>(null)
  const input = useRef<HTMLInputElement>(null)
  const flash = useRef(0)
  /** What the field holds, also for a task that is answered after the field has closed. */
  const typed = useRef(initialValue)
  const fields = useMemo(() => readDraft(draft), [draft])

  if (initial !== initialValue) {
    setInitial(initialValue)
    setDraft({ text: initialValue })
  }
  useEffect(() => {
    if (autoFocus) input.current?.focus()
  }, [autoFocus])
  useEffect(() => () => clearTimeout(flash.current), [])

  const { priority, due, time, recurrence, tags } = fields
  const hasDetails = Boolean(priority ?? due ?? time ?? recurrence) || tags.length > 0
  const isEmpty = !draft.text.trim() && !hasDetails

  async function commit() {
    const sent = draft
    typed.current = ''
    setDraft({ text: '' })
    let error: string
    try {
      const result = await onCommit(fields)
      if (result.success) {
        onText?.(typed.current)
        setCaptured(true)
        clearTimeout(flash.current)
        flash.current = window.setTimeout(() => setCaptured(false), CAPTURED_MS)
        return
      }
      error = result.error ?? 'unknown error'
    } catch (failure) {
      console.error('[TaskInput] commit failed:', failure)
      error = errorText(failure)
    }
    // Nothing typed is lost, neither then nor since.
    typed.current = [sent.text, typed.current].filter(Boolean).join(' ')
    onText?.(typed.current)
    setDraft((newer) => (newer.text ? { ...newer, text: `${sent.text} ${newer.text}` } : sent))
    uiController.showToast(`Could not add the task: ${error}`, 'error')
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      if (!event.repeat && !isEmpty) void commit()
    } else if (event.key === 'Escape') {
      event.preventDefault()
      setDraft({ text: '' })
      input.current?.blur()
    }
  }

  const toggle = (kind: 'priority' | 'date') => (event: React.MouseEvent<HTMLElement>) => {
    const anchor = event.currentTarget
    setPicker((open) => (open?.kind === kind ? null : { kind, anchor }))
  }
  const shared = picker && { anchor: picker.anchor, onClose: () => setPicker(null) }
  const hasKeys = !isNativeMobile()
  // The buttons stay where they are while one of their menus has the focus.
  const isActive = isFocused || picker !== null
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
        value={draft.text}
        // An empty field is aligned as its placeholder.
        dir={draft.text ? 'auto' : undefined}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => {
          typed.current = target.value
          setDraft({ ...draft, text: target.value })
          onText?.(target.value)
        }}
        onKeyDown={onKeyDown}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
      <TaskIconButton
        icon={Flag}
        label="Set priority"
        active={Boolean(priority) || picker?.kind === 'priority'}
        tint={priority ? PRIORITY_TINTS[priority] : undefined}
        onClick={toggle('priority')}
      />
      <TaskIconButton
        icon={Calendar}
        label="Set due date"
        active={Boolean(due) || picker?.kind === 'date'}
        onClick={toggle('date')}
      />
      {isCaptured ? (
        <span className={styles.state} role="status">
          <Icon of={Check} /> captured
        </span>
      ) : hasKeys && isActive && !isEmpty ? (
        <Keys>↵ add</Keys>
      ) : (
        hasKeys && !isActive && showKeyHint && <Keys>n</Keys>
      )}
      {hasDetails && <FieldChips {...fields} />}
      {shared && picker.kind === 'date' && (
        <TaskDatePicker {...shared} atEnd value={due} onChange={(date) => setDraft({ ...draft, due: date })} />
      )}
      {shared && picker.kind === 'priority' && (
        <Menu
          at={shared.anchor}
          onClose={shared.onClose}
          entries={PRIORITIES.map(({ value, label }) => ({
            label,
            icon: Spot,
            tint: PRIORITY_TINTS[value ?? 'none'],
            checked: value === priority,
            radio: true,
            run: () => setDraft({ ...draft, priority: value }),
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
