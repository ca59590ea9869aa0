import { findRecurringBlocksNote } from '#core/planner/index.ts'
import { dailyNotePathOf } from '#core/daily-notes/index.ts'
import { findNote } from '#core/workspace/note-list.ts'
import { appStore } from '#core/workspace/index.ts'

/** Changes with every write to the notes of these days, and with none to other notes. */
export function plannerChangeSignature(dates: readonly string[]): string {
  const { notes } = appStore.getState()
  return [...dates.map(dailyNotePathOf), findRecurringBlocksNote()]
    .map((path) => (path ? `${path}@${Number(findNote(notes, path)?.modified)}` : ''))
    .join('|')
}
