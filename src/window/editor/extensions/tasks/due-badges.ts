import { RangeSet, type Extension, type Range } from '@codemirror/state'
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view'
import { closingFieldsStart } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { isLivePreviewHeld, PlainWidget, releasesLivePreviewHold, TextWidget } from '../live-preview/index.ts'
import { formatDueBadgeLabel } from './due-badge-label.ts'
import { canEditTasks } from './edit-task-line.ts'
import { filledDueDate } from './filled-due-date.ts'
import { openDatePicker } from './open-date-picker.ts'
import './tasks.css'

const TASK = /^\s*- \[[ /xX>]\]\s/
const TIME = 'T\\d{2}:\\d{2}'
const STAMP = `\\d{4}-\\d{2}-\\d{2}(?:${TIME}(?::\\d{2})?(?:Z|[+-]\\d{2}:?\\d{2})?)?`
const DUE = `due:(\\d{4}-\\d{2}-\\d{2}(?:${TIME})?)`

const DAY = '\\d{4}-\\d{2}-\\d{2}'
const DUE_SIGN = '[📅📆🗓]\\uFE0F? *'

/** All words that stand for something on a task line. */
const TOKENS = new RegExp(
  [
    '(?<id>@task:[A-Za-z0-9]{8}|(?<=^|\\s)@task(?=\\s|$))',
    `(?<due>${DUE})`,
    `(?<created>created:${STAMP})`,
    `(?<completed>completed:${STAMP})`,
    '(?<=^|\\s)(?<priority>!urgent|!high|!medium|!med|!low|p[0-3])\\b',
  ].join('|'),
  'g',
)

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

type Level = 'urgent' | 'high' | 'medium' | 'low' | 'lowest'
const levels: Record<string, Level> = {
  '!urgent': 'urgent',
  p0: 'urgent',
  '!high': 'high',
  p1: 'high',
  '!medium': 'medium',
  '!med': 'medium',
  p2: 'medium',
  '!low': 'low',
  p3: 'low',
  '🔺': 'urgent',
  '⏫': 'high',
  '🔼': 'medium',
  '🔽': 'low',
  '⏬': 'lowest',
}

const WRITTEN_DUE = new RegExp(`^(due:|${DUE_SIGN})${DAY}(?:${TIME})?`, 'u')
/** A token may follow the badge's place by a little. */
const TOKEN_REACH = 30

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
      if (event.target !== input && canEditTasks(view)) openBadgePicker(input)
    })
    input.addEventListener('change', () => {
      if (!input.value || !canEditTasks(view)) return
      const from = view.posAtDOM(badge)
      const found = WRITTEN_DUE.exec(view.state.sliceDoc(from, from + TOKEN_REACH))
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

const openBadgePicker = (input: HTMLInputElement) =>
  openDatePicker(input, (error) => console.warn('[taskMarkerHide] showPicker not supported', error))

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

function decorateToken(
  groups: Record<string, string | undefined>,
  from: number,
  to: number,
  isCursorLine: boolean,
): Range<Decoration>[] {
  const { id, due, completed, priority } = groups
  if (id && isCursorLine) {
    const word = tinted('cm-task-id-marker-active').range(from, from + ID_WORD)
    return id.length > ID_WORD ? [word, hidden.range(from + ID_WORD, to)] : [word]
  }
  if (due) {
    const badge = Decoration.replace({ widget: new DueBadgeWidget(due.slice('due:'.length)) })
    return [(isCursorLine ? tinted('cm-task-due-marker-active') : badge).range(from, to)]
  }
  if (completed) return [tinted(`cm-task-completed-marker${isCursorLine ? '-active' : ''}`).range(from, to)]
  if (priority) {
    const level = levels[priority]!
    const badge = Decoration.replace({ widget: new PriorityBadgeWidget(level) })
    return [(isCursorLine ? tinted(`cm-task-priority-marker-active cm-task-priority-${level}`) : badge).range(from, to)]
  }
  return [hidden.range(from, to)]
}

/** Drawn like the words of the older form; where the cursor is, the text shows. */
function decorateSign(groups: Record<string, string | undefined>, isCursorLine: boolean): Decoration {
  const { due, day, priority } = groups
  if (isCursorLine) return tinted(due ? 'cm-task-due-marker-active' : 'cm-task-sign-active')
  if (due) return Decoration.replace({ widget: new DueBadgeWidget(due.slice(-DAY_LENGTH)) })
  if (day) return Decoration.replace({ widget: new DayBadgeWidget(day) })
  return priority ? Decoration.replace({ widget: new PriorityBadgeWidget(levels[priority]!) }) : hidden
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
      ranges.push(...signDecorations(text, from, from === cursorLine))
      if (!TASK.test(text)) continue
      for (const token of text.matchAll(TOKENS)) {
        const start = from + token.index
        ranges.push(...decorateToken(token.groups!, start, start + token[0].length, from === cursorLine))
      }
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
      if (isLivePreviewHeld(update.state)) this.decorations = this.decorations.map(update.changes)
      else if (docChanged || viewportChanged || selectionSet || focusChanged || releasesLivePreviewHold(transactions)) {
        this.decorations = buildTaskMarkerDecorations(update.view)
      }
    }
  },
  { decorations: (plugin) => plugin.decorations },
)

export const dueBadgeExtension: Extension = [dueBadges, filledDueDate]
