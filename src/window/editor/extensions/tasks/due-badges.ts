import { RangeSet, type Extension, type Range } from '@codemirror/state'
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view'
import {
  closingFieldsStart,
  legacyTokensOf,
  PRIORITY_EMOJI,
  withoutLiterals,
  type LegacyToken,
  type TaskPriority,
} from '#shared/markdown/index.ts'
import { hasOverlay, openOverlay } from '#core/registry/overlays.ts'
import { DIRECTION_MARKS } from '#shared/language/direction-marks.ts'
import { TASK_DATE_VALUE } from '#shared/markdown/task-line.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { isLivePreviewHeld, mapHeld, PlainWidget, releasesLivePreviewHold, TextWidget } from '../live-preview/index.ts'
import { isInCodeBlock } from '../setup/code-position.ts'
import { formatDueBadgeLabel } from './due-badge-label.ts'
import { applyTaskLineEdit, canEditTasks } from './edit-task-line.ts'
import { filledDueDate } from './filled-due-date.ts'
import { openDatePicker } from './open-date-picker.ts'
import './tasks.css'

const TASK = /^\s*- \[[ /xX>]\]\s/
/** Stands in older notes for a task that has no id yet. */
const OPEN_ID = /(?<=^|\s)@task(?=\s|$)/g

const DAY = '\\d{4}-\\d{2}-\\d{2}'
const DUE_SIGN = `[📅📆🗓]\\uFE0F?[ ${DIRECTION_MARKS}]*`

/** Fields as Yorv writes them. They count only at the end of a task. */
const SIGNS = new RegExp(
  [
    `(?<due>${DUE_SIGN}${DAY})`,
    `(?<day>[⏳⌛🛫✅❌]\\uFE0F? *${DAY})`,
    `(?<hidden> ?(?:➕\\uFE0F? *${DAY}|🆔\\uFE0F? *[A-Za-z0-9_-]+))`,
    '(?<priority>[🔺⏫🔼🔽⏬])\\uFE0F?',
  ].join('|'),
  'gu',
)

type Level = 'urgent' | Exclude<TaskPriority, 'highest'>
const levelOf = (priority: TaskPriority): Level => (priority === 'highest' ? 'urgent' : priority)
const signLevels = new Map(
  Object.entries(PRIORITY_EMOJI).map(([priority, sign]) => [sign, levelOf(priority as TaskPriority)]),
)

const WRITTEN_DUE = new RegExp(`^(due:|${DUE_SIGN})${TASK_DATE_VALUE}`, 'u')

export class DueBadgeWidget extends PlainWidget {
  readonly date: string
  /** Today's date, since a badge that says "today" changes at midnight. */
  readonly today = todayDateString()

  constructor(date: string) {
    super()
    this.date = date
  }

  override toDOM(view: EditorView) {
    const badge = document.createElement('span')
    badge.className = 'cm-task-due-badge'
    badge.contentEditable = 'false'
    const label = document.createElement('span')
    label.className = 'cm-task-due-badge-label'
    label.textContent = formatDueBadgeLabel(this.date)
    const input = document.createElement('input')
    input.type = 'date'
    input.className = 'cm-task-due-input'
    input.tabIndex = -1
    input.ariaLabel = 'Due date'
    input.value = this.date.slice(0, 10)
    badge.append(label, input)

    // The cursor would go into the words that the badge stands for.
    badge.addEventListener('mousedown', (event) => event.preventDefault())
    badge.addEventListener('click', (event) => {
      // A picker that can't be opened clicks its input.
      if (event.target !== input && canEditTasks(view)) openBadgePicker(view, badge, input)
    })
    input.addEventListener('change', () => {
      if (!input.value || !canEditTasks(view)) return
      const from = view.posAtDOM(badge)
      const found = WRITTEN_DUE.exec(view.state.sliceDoc(from, view.state.doc.lineAt(from).to))
      if (!found) return
      const [token, sign] = found as unknown as [string, string]
      view.dispatch({ changes: { from: from + sign.length, to: from + token.length, insert: input.value } })
    })
    return badge
  }

  override ignoreEvent() {
    return true
  }
}

/** Opens Yorv's own calendar first, since the browser's would take all keys, also those of whoever only writes on. */
function openBadgePicker(view: EditorView, badge: HTMLElement, input: HTMLInputElement): void {
  const openBrowserPicker = () =>
    openDatePicker(input, (error) => console.warn('[taskMarkerHide] showPicker not supported', error))
  if (!hasOverlay('note-date')) return openBrowserPicker()
  openOverlay('note-date', {
    anchor: badge,
    value: input.value,
    onOtherDay: openBrowserPicker,
    onChange(date) {
      if (date === null) return void applyTaskLineEdit(view, view.posAtDOM(badge), { type: 'due', dueDate: null })
      input.value = date
      input.dispatchEvent(new Event('change'))
    },
    onWrite() {
      const { to } = view.state.doc.lineAt(view.posAtDOM(badge))
      view.focus()
      view.dispatch({ selection: { anchor: to } })
    },
  })
}

export class PriorityBadgeWidget extends TextWidget {
  readonly level: Level

  constructor(level: Level) {
    super()
    this.level = level
  }

  override toDOM() {
    const badge = document.createElement('span')
    badge.className = `cm-task-priority-badge cm-task-priority-${this.level}`
    badge.textContent = this.level
    return badge
  }
}

/** Dates other than the due date keep their sign, which tells what they mean. */
class DayBadgeWidget extends TextWidget {
  readonly label: string

  constructor(token: string) {
    super()
    const day = token.slice(-DAY_LENGTH)
    this.label = `${token.slice(0, -DAY_LENGTH).trim()} ${formatDueBadgeLabel(day)}`
  }

  override toDOM() {
    const badge = document.createElement('span')
    badge.className = 'cm-task-day-badge'
    badge.textContent = this.label
    return badge
  }
}

export class HiddenTaskMarkerWidget extends PlainWidget {
  override toDOM() {
    const marker = document.createElement('span')
    marker.className = 'cm-task-marker-hidden'
    return marker
  }

  override ignoreEvent() {
    return true
  }
}

const hidden = Decoration.replace({ widget: new HiddenTaskMarkerWidget() })
const tinted = (className: string) => Decoration.mark({ class: className })
const ID_WORD = '@task'.length
const DAY_LENGTH = '2026-01-01'.length

function decorateToken(token: LegacyToken, isCursorLine: boolean): Decoration {
  if (token.field === 'due') {
    const badge = Decoration.replace({ widget: new DueBadgeWidget(token.value) })
    return isCursorLine ? tinted('cm-task-due-marker-active') : badge
  }
  if (token.field === 'done') return tinted(`cm-task-completed-marker${isCursorLine ? '-active' : ''}`)
  if (token.field === 'priority') {
    const level = levelOf(token.value)
    const badge = Decoration.replace({ widget: new PriorityBadgeWidget(level) })
    return isCursorLine ? tinted(`cm-task-priority-marker-active cm-task-priority-${level}`) : badge
  }
  // Where the cursor is, nothing is hidden: Backspace and Shift+End would delete a part of it.
  return isCursorLine ? tinted('cm-task-sign-active') : hidden
}

/** Only words that the task's reader takes for a field. */
function wordDecorations(text: string, line: number, isCursorLine: boolean): Range<Decoration>[] {
  const tokens = legacyTokensOf(text)
  if (text.includes('@task')) {
    for (const { index } of withoutLiterals(text).matchAll(OPEN_ID))
      tokens.push({ field: 'id', value: '', from: index, to: index + ID_WORD })
  }
  return tokens.map((token) => decorateToken(token, isCursorLine).range(line + token.from, line + token.to))
}

/** Drawn like the words of the older form; where the cursor is, the text shows. */
function decorateSign(groups: Record<string, string | undefined>, isCursorLine: boolean): Decoration {
  const { due, day, priority } = groups
  if (isCursorLine) return tinted(due ? 'cm-task-due-marker-active' : 'cm-task-sign-active')
  if (due) return Decoration.replace({ widget: new DueBadgeWidget(due.slice(-DAY_LENGTH)) })
  if (day) return Decoration.replace({ widget: new DayBadgeWidget(day) })
  return priority ? Decoration.replace({ widget: new PriorityBadgeWidget(signLevels.get(priority)!) }) : hidden
}

function signDecorations(text: string, from: number, isCursorLine: boolean): Range<Decoration>[] {
  const signs = [...text.matchAll(SIGNS)]
  const start = signs.length ? closingFieldsStart(text) : null
  return signs.flatMap(({ index, groups, 0: token }) =>
    start === null || index < start
      ? []
      : [decorateSign(groups!, isCursorLine).range(from + index, from + index + token.length)],
  )
}

export function buildTaskMarkerDecorations(view: EditorView): DecorationSet {
  const { doc, selection } = view.state
  const cursorLine = view.hasFocus ? doc.lineAt(selection.main.head).from : -1
  const ranges: Range<Decoration>[] = []
  let last = -1
  for (const visible of view.visibleRanges) {
    for (let position = visible.from; position <= visible.to;) {
      const { from, to, text } = doc.lineAt(position)
      position = to + 1
      if (from === last) continue
      last = from
      const isCursorLine = from === cursorLine
      const found = signDecorations(text, from, isCursorLine)
      if (TASK.test(text)) found.push(...wordDecorations(text, from, isCursorLine))
      if (found.length && !isInCodeBlock(view, from + text.search(/\S/))) ranges.push(...found)
    }
  }
  return RangeSet.of(ranges, true)
}

/** Dates, priorities and ids of tasks: badges, or nothing, until the cursor comes to their line. */
const dueBadges = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet

    constructor(view: EditorView) {
      this.decorations = buildTaskMarkerDecorations(view)
    }

    update(update: ViewUpdate) {
      const { docChanged, viewportChanged, selectionSet, focusChanged, transactions } = update
      if (isLivePreviewHeld(update.state)) this.decorations = mapHeld(this.decorations, update)
      else if (docChanged || viewportChanged || selectionSet || focusChanged || releasesLivePreviewHold(transactions)) {
        this.decorations = buildTaskMarkerDecorations(update.view)
      }
    }
  },
  { decorations: (plugin) => plugin.decorations },
)

export const dueBadgeExtension: Extension = [dueBadges, filledDueDate]
