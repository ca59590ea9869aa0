import { EditorView } from '@codemirror/view'
import { dailyNoteDateOf } from '#core/daily-notes/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { isLeftOccurrence, replaceLines, setTaskLineStatus, withoutKnownOccurrence } from '#core/tasks/index.ts'
import { changeBetween } from '#shared/notes/index.ts'
import { fenceWalker, parseTaskLine, rewriteTaskLine, taskStatusOf, type TaskPriority } from '#shared/markdown/index.ts'
import { shownNote } from '../inline/picture-places.ts'
import { previewModeFacet } from '../live-preview/index.ts'

/** A change that was chosen in the menu or at a badge. Null removes the field. */
export type TaskLineEdit =
  | { type: 'status'; symbol: string }
  | { type: 'priority'; priority: TaskPriority | null }
  | { type: 'due'; dueDate: string | null }
  | { type: 'scheduled'; date: string | null }

/**
 * Whoever reads a note in preview mode may still tick off its tasks by the menu. Embedded notes, previews of links and
 * notes that are locked can't be edited at all: a change there would be shown, but never saved.
 */
export const canEditTasks = ({ state }: EditorView) =>
  state.facet(EditorView.editable) && (!state.readOnly || state.facet(previewModeFacet))

/** Deletes a task's line. Lines that are indented below it move out to its depth. */
export function deleteTaskLine(view: EditorView, position: number): void {
  const { doc } = view.state
  const { number } = doc.lineAt(position)
  const first = Math.max(number - 1, 1)
  const lines = [doc.line(first)]
  const isCode = fenceWalker()
  for (let next = first + 1; next <= doc.lines; next++) {
    const line = doc.line(next)
    if (next > number && !isCode(line.text) && /^[^\s>]/.test(line.text)) break
    lines.push(line)
  }
  const texts = lines.map(({ text }) => text)
  const changes = replaceLines(texts, new Map([[number - first, []]])).flatMap(([text], index) => {
    const { from, to } = lines[index]!
    if (text === undefined) return [{ from, to: Math.min(to + 1, doc.length) }]
    const change = changeBetween(texts[index]!, text)
    return text === texts[index] ? [] : [{ from: from + change.from, to: from + change.to, insert: change.insert }]
  })
  view.dispatch({ changes })
}

/** Puts lines in the place of the one at the position. */
export function replaceTaskLine(view: EditorView, position: number, lines: readonly string[] | null): void {
  if (!lines) return
  if (!lines.length) return deleteTaskLine(view, position)
  const { doc } = view.state
  const { from, text, number } = doc.lineAt(position)
  if (lines.join('\n') === text) return
  // The line above, the box and the fields are separate changes, so that a cursor in the task's words stays there.
  const last = lines.at(-1)!
  const box = text.indexOf(']')
  const within = (start: number, end?: number) => {
    const change = changeBetween(text.slice(start, end), last.slice(start, end))
    return { from: from + start + change.from, to: from + start + change.to, insert: change.insert }
  }
  const previous = number > 1 ? doc.line(number - 1) : null
  const above = isLeftOccurrence(previous?.text, text, lines, noteDayOf(view))
    ? { from: previous!.from, to: from }
    : withoutKnownOccurrence(lines, previous?.text)
        .slice(0, -1)
        .map((line) => ({ from, insert: `${line}\n` }))
  view.dispatch({ changes: [above, within(0, box), within(box)] })
}

/** The day of the shown note, when it is a daily note. */
export function noteDayOf({ state }: EditorView): string | null {
  const path = state.facet(shownNote)()
  return path && dailyNoteDateOf(path)
}

function editedLines(text: string, edit: TaskLineEdit, noteDay: string | null): string[] | null {
  if (edit.type === 'status') return setTaskLineStatus(text, edit.symbol, undefined, noteDay)
  const line =
    edit.type === 'priority'
      ? rewriteTaskLine(text, { priority: edit.priority })
      : rewriteTaskLine(text, edit.type === 'due' ? { due: edit.dueDate } : { scheduled: edit.date })
  return line === null ? null : [line]
}

/** Returns the lines that replace the task's line. Null if the line is no task any more. */
export function applyTaskLineEdit(view: EditorView, position: number, edit: TaskLineEdit): string[] | null {
  const lines = editedLines(view.state.doc.lineAt(position).text, edit, noteDayOf(view))
  replaceTaskLine(view, position, lines)
  return lines
}

export function goToTaskLine(view: EditorView, position: number): void {
  view.dispatch({ selection: { anchor: view.state.doc.lineAt(position).from }, scrollIntoView: true })
  view.focus()
}

const isDone = (line: string) => taskStatusOf(parseTaskLine(line)?.symbol ?? ' ') === 'DONE'

export function trackTaskMarkedDone(oldText: string, newLines: readonly string[] | null, source: string): void {
  if (!newLines?.some(isDone) || !parseTaskLine(oldText) || isDone(oldText)) return
  trackEvent('task_marked_done', { source, repeating: newLines.length > 1 })
}
