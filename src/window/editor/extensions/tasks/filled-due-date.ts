import { StateEffect, StateField, type Extension } from '@codemirror/state'
import { EditorView, type ViewUpdate } from '@codemirror/view'
import { addDaysToDate, todayDateString } from '#shared/paths/index.ts'

const BEFORE_DUE_DATE = /^\s*- \[[ /xX>]\].*\bdue:$/
/** Of a date, or of "today", "tomorrow" and "yesterday"; a "T" adds a time. */
const BEGINS_ANOTHER_DAY = /^[\dty]$/

const setFilledDay = StateEffect.define<{ from: number; to: number }>()

/** The day that was filled in, until anything else happens. */
const filledDay = StateField.define<{ from: number; to: number } | null>({
  create: () => null,
  update(day, { effects, docChanged, selection }) {
    for (const effect of effects) if (effect.is(setFilledDay)) return effect.value
    return docChanged || selection ? null : day
  },
})

/** After "due:", fills in tomorrow's date, which the user can change. */
function fillIn({ view, state, transactions, changes }: ViewUpdate): void {
  if (!transactions.some((transaction) => transaction.isUserEvent('input'))) return
  const { head } = state.selection.main
  let typedColon = false
  changes.iterChanges((_fromA, _toA, _fromB, toB, inserted) => {
    typedColon ||= toB >= 4 && inserted.length > 0 && inserted.sliceString(inserted.length - 1) === ':'
  })
  if (!typedColon) return
  const line = state.doc.lineAt(head)
  const before = line.text.slice(0, head - line.from)
  if (!BEFORE_DUE_DATE.test(before) || /^\S/.test(line.text.slice(before.length))) return

  queueMicrotask(() => {
    if (view.state !== state) return
    const insert = addDaysToDate(todayDateString(), 1)
    const to = head + insert.length
    view.dispatch({
      changes: { from: head, insert },
      selection: { anchor: to },
      effects: setFilledDay.of({ from: head, to }),
    })
  })
}

/** If the user types another day, it replaces the date that was filled in. */
const replaceByTyping = EditorView.inputHandler.of((view, from, to, text) => {
  const day = view.state.field(filledDay)
  if (!day || from !== to || to !== day.to || !BEGINS_ANOTHER_DAY.test(text)) return false
  view.dispatch({
    changes: { ...day, insert: text },
    selection: { anchor: day.from + text.length },
    scrollIntoView: true,
    userEvent: 'input.type',
  })
  return true
})

export const filledDueDate: Extension = [filledDay, replaceByTyping, EditorView.updateListener.of(fillIn)]
