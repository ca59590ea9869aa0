import type { TaskInfo } from '#core/tasks/index.ts'
import { confirmAction } from '#core/ui/index.ts'
import { todayDateString } from '#shared/paths/index.ts'

export type BulkChange = 'done' | 'today' | 'cancelled'

const MOST_UNASKED = 20

const isChanged: Record<BulkChange, (info: TaskInfo) => boolean> = {
  done: ({ type }) => type !== 'DONE',
  cancelled: ({ type }) => type !== 'CANCELLED',
  today: ({ overdue, fields }) => overdue || fields.scheduled !== todayDateString(),
}
const questions: Record<BulkChange, (tasks: string) => { title: string; action: string }> = {
  done: (tasks) => ({ title: `Mark ${tasks} done?`, action: 'Mark done' }),
  cancelled: (tasks) => ({ title: `Mark ${tasks} cancelled?`, action: 'Mark cancelled' }),
  today: (tasks) => ({ title: `Move ${tasks} to today?`, action: 'Move to today' }),
}

/** Asks before many tasks are changed, since whoever selects all may not see how many these are. */
export async function confirmBulkChange(infos: readonly TaskInfo[], change: BulkChange): Promise<boolean> {
  const changed = infos.filter(isChanged[change])
  if (changed.length <= MOST_UNASKED) return true
  const notes = new Set(changed.map(({ task }) => task.note_path)).size
  return confirmAction({
    ...questions[change](`${changed.length} tasks`),
    text: `This changes their lines in ${notes === 1 ? 'one note' : `${notes} notes`}.`,
    cancel: 'Keep as they are',
  })
}
