import type { EditorView } from '@codemirror/view'
import { toggleTaskLine } from '#core/tasks/index.ts'
import { parseTaskLine } from '#shared/markdown/index.ts'
import { PlainWidget, setLivePreviewHold } from '../live-preview/index.ts'
import { consume } from '../links-and-menus/pointer.ts'
import { canEditTasks, noteDayOf, replaceTaskLine, trackTaskMarkedDone } from './edit-task-line.ts'
import {
  isFinishedStatus,
  isInteractiveTaskStatus,
  taskMarkerStatuses,
  type TaskMarkerStatus,
} from './task-marker-statuses.ts'
import { holdPressedTask, pressedTaskAt } from './pressed-task.ts'
import { editorTaskMenu } from './task-menu.ts'
import { taskStatusIcon } from './task-status-icon.ts'
import './tasks.css'

const labelOf = (status: TaskMarkerStatus) =>
  [...taskMarkerStatuses.values()].find((marker) => marker.status === status)?.label ?? 'Task marker'

/** Whether a click opens the task again. */
function isFinished(line: string): boolean {
  const marker = taskMarkerStatuses.get(parseTaskLine(line)?.symbol ?? '')
  return marker !== undefined && isFinishedStatus(marker.status)
}

/** Returns the task's new line, or null if the task is deleted. */
function toggle(view: EditorView, position: number): string | null {
  if (!view.hasFocus) view.focus()
  // A mouse press pauses redrawing, but the tick has to be seen at once.
  view.dispatch({ effects: setLivePreviewHold.of(false) })
  const { text } = view.state.doc.lineAt(position)
  const lines = toggleTaskLine(text, undefined, noteDayOf(view))
  replaceTaskLine(view, position, lines)
  trackTaskMarkedDone(text, lines, 'note_checkbox')
  const last = lines?.at(-1)
  // Of some repeating tasks, only the next one is left.
  return last !== undefined && isFinished(last) !== isFinished(text) ? last : null
}

/** Replaces "- [ ] ". It asks the page for its position, so it needn't be drawn again when lines above it change. */
export class TaskCheckboxWidget extends PlainWidget {
  readonly status: TaskMarkerStatus

  constructor(status: TaskMarkerStatus) {
    super()
    this.status = status
  }

  override toDOM(view: EditorView) {
    const { status } = this
    const isInteractive = isInteractiveTaskStatus(status)
    const box = document.createElement('span')
    box.className = `cm-task-checkbox cm-task-${status} cm-task-${isInteractive ? 'interactive' : 'static'}`
    box.role = isInteractive ? 'checkbox' : 'img'
    box.ariaLabel = labelOf(status)
    box.append(taskStatusIcon(status))
    if (!isInteractive) return box

    box.ariaChecked = status === 'in_progress' ? 'mixed' : String(isFinishedStatus(status))
    box.addEventListener('mousedown', (event) => {
      if (event.button !== 0 || view.state.readOnly) return
      consume(event)
      const place = pressedTaskAt(view, view.posAtDOM(box))
      const area = box.getBoundingClientRect()
      if (place !== null) holdPressedTask(view, area, toggle(view, place))
    })
    box.addEventListener('contextmenu', (event) => {
      if (!canEditTasks(view)) return
      consume(event)
      editorTaskMenu(view, view.posAtDOM(box), status, event)
    })
    return box
  }

  /** The editor handles presses that the box doesn't use. */
  override ignoreEvent() {
    return false
  }
}
