import type { EditorView } from '@codemirror/view'
import { parseTaskLine, PRIORITY_EMOJI, type TaskPriority } from '#shared/markdown/index.ts'
import '#core/ui/parts/menu.css'
import { consume } from '../links-and-menus/pointer.ts'
import {
  applyTaskLineEdit,
  deleteTaskLine,
  goToTaskLine,
  trackTaskMarkedDone,
  type TaskLineEdit,
} from './edit-task-line.ts'
import { element } from '../element.ts'
import { openDatePicker } from './open-date-picker.ts'
import { isFinishedStatus, type TaskMarkerStatus } from './task-marker-statuses.ts'
import './tasks.css'

interface Row {
  label: string
  hint?: string
  isActive?: boolean
  isDanger?: boolean
  run(): void
}

const PRIORITIES: [label: string, priority: TaskPriority | null][] = [
  ['Highest', 'highest'],
  ['High', 'high'],
  ['Medium', 'medium'],
  ['Low', 'low'],
  ['Lowest', 'lowest'],
  ['None', null],
]

/** The window has one task menu at most. */
let closeOpenMenu = () => {}

/** What a task's checkbox offers on a right click. */
export function editorTaskMenu(
  view: EditorView,
  position: number,
  status: TaskMarkerStatus,
  { clientX, clientY }: MouseEvent,
): void {
  closeOpenMenu()
  const { text } = view.state.doc.lineAt(position)
  const fields = parseTaskLine(text)?.fields
  const menu = element('div', 'menu task-popmenu task-context-menu cm-task-context-menu')
  menu.role = 'menu'
  const listeners = new AbortController()
  const close = () => {
    listeners.abort()
    menu.remove()
    closeOpenMenu = () => {}
  }
  closeOpenMenu = close
  // The focus stays in the note.
  menu.addEventListener('mousedown', (event) => event.preventDefault())

  function row({ label, hint, isActive, isDanger }: Omit<Row, 'run'>): HTMLElement {
    const button = element('button', 'menu-item task-popmenu-row')
    button.role = 'menuitem'
    button.classList.toggle('task-popmenu-row-active', isActive ?? false)
    button.classList.toggle('task-popmenu-row-danger', isDanger ?? false)
    button.classList.toggle('danger', isDanger ?? false)
    button.append(element('span', 'task-popmenu-label', label))
    if (hint) button.append(element('span', 'task-popmenu-hint', hint))
    menu.append(button)
    return button
  }
  function add(entry: Row): void {
    row(entry).addEventListener('click', () => {
      close()
      if (isStillThere()) entry.run()
    })
  }
  /** While the menu was open, the note may have changed, or another one may have been opened. */
  const isStillThere = () => {
    const { doc } = view.state
    return position <= doc.length && doc.lineAt(position).text === text
  }
  const divide = () => menu.append(element('hr', 'task-popmenu-divider'))
  const edit = (change: TaskLineEdit) => applyTaskLineEdit(view, position, change)

  function addDate(label: string, date: string | null | undefined, choose: (date: string) => TaskLineEdit): void {
    const button = row({ label })
    const input = element('input', 'cm-task-context-due-input') as HTMLInputElement
    input.type = 'date'
    input.ariaLabel = label
    input.value = date ?? ''
    input.tabIndex = -1
    input.addEventListener('click', (event) => event.stopPropagation())
    input.addEventListener('change', () => {
      if (!input.value) return
      close()
      if (isStillThere()) edit(choose(input.value))
    })
    button.append(input)
    button.addEventListener('click', () => openDatePicker(input))
  }

  const isClosed = isFinishedStatus(status)
  add({
    label: isClosed ? 'Reopen' : 'Mark done',
    run: () => trackTaskMarkedDone(text, edit({ type: 'status', symbol: isClosed ? ' ' : 'x' }), 'note_menu'),
  })
  if (status === 'todo') add({ label: 'Start (in progress)', run: () => edit({ type: 'status', symbol: '/' }) })
  if (!isClosed) add({ label: 'Cancel', run: () => edit({ type: 'status', symbol: '-' }) })
  divide()
  menu.append(element('div', 'caption task-popmenu-header', 'Priority'))
  for (const [label, priority] of PRIORITIES) {
    const hint = priority ? PRIORITY_EMOJI[priority] : undefined
    const isActive = (fields?.priority ?? null) === priority
    add({ label, hint, isActive, run: () => edit({ type: 'priority', priority }) })
  }
  divide()
  addDate(fields?.due ? 'Change due date' : 'Set due date', fields?.due, (dueDate) => ({ type: 'due', dueDate }))
  if (fields?.due) add({ label: 'Clear due date', run: () => edit({ type: 'due', dueDate: null }) })
  addDate(fields?.scheduled ? 'Reschedule' : 'Schedule', fields?.scheduled, (date) => ({ type: 'scheduled', date }))
  if (fields?.scheduled) add({ label: 'Clear scheduled date', run: () => edit({ type: 'scheduled', date: null }) })
  add({ label: 'Go to source note', run: () => goToTaskLine(view, position) })
  divide()
  add({ label: 'Delete task', isDanger: true, run: () => deleteTaskLine(view, position) })

  document.body.append(menu)
  const place = (at: number, room: number, size: number) => `${Math.max(8, Math.min(at, room - size - 8))}px`
  menu.style.top = place(clientY, innerHeight, menu.offsetHeight)
  menu.style.left = place(clientX, innerWidth, menu.offsetWidth)
  // Later, since the listeners would otherwise hear the press that opened the menu.
  setTimeout(() => {
    const { signal } = listeners
    document.addEventListener('mousedown', ({ target }) => menu.contains(target as Node) || close(), {
      signal,
      capture: true,
    })
    const leave = (event: KeyboardEvent) => event.key === 'Escape' && consume(event) && close()
    document.addEventListener('keydown', leave, { signal, capture: true })
  })
}
