import { Decoration } from '@codemirror/view'
import { closingFieldsStart } from '#shared/markdown/index.ts'
import { hangWrappedLines } from '../lists/hanging-lines.ts'
import { dimmedSyntax, isLineRangeRevealed, type LineDecorator } from '../live-preview/index.ts'
import { TaskCheckboxWidget } from './task-checkbox-widget.ts'
import { taskMarkerStatuses } from './task-marker-statuses.ts'

const TASK = /^(\s*)[-*+]\s+\[([^\]\r\n])\]\s+/u
const doneText = Decoration.mark({ class: 'cm-md-task-done' })

/** As many characters as the box is wide. */
const BOX_WIDTH = 3

export const decorateTaskLine: LineDecorator = (line, _, view) => {
  const found = TASK.exec(line.text)
  const status = found && taskMarkerStatuses.get(found[2]!)?.status
  if (!found || !status) return false
  const [whole, indent = ''] = found
  const from = line.lineStart + indent.length
  const to = line.lineStart + whole.length
  const isRevealed = isLineRangeRevealed(line, from, to)
  hangWrappedLines(line, view.state, indent.length, isRevealed ? whole.length : indent.length + BOX_WIDTH)
  if (isRevealed) line.decorations.push({ from, to, decoration: dimmedSyntax, priority: 5 })
  else {
    const box = Decoration.replace({ widget: new TaskCheckboxWidget(status) })
    line.decorations.push({ from, to, decoration: box, priority: 5 })
  }
  // Its dates and tags are not struck out.
  const end = status === 'done' ? line.lineStart + (closingFieldsStart(line.text) ?? line.text.length) : 0
  if (to < end) line.decorations.push({ from: to, to: end, decoration: doneText, priority: 3, overlap: true })
  return true
}
