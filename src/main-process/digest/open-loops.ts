import type { DigestLoopItem } from '#shared/channels/digest.ts'
import type { ListedActionItem } from '#shared/tasks'
import { DAY_MS } from '#shared/paths/index.ts'
import { LIST_OPEN_TASKS } from '../database/repositories/action-items.ts'
import { type IndexQuery, rowsOf } from './index-query.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { WEEK } from './weeks.ts'

const MOST = 10
const TASKS = 50
const UNTOUCHED = 2000

const STALE_CAPTURES = `
  SELECT path, modified FROM notes
  WHERE quick_capture = 1 AND modified < ? AND abs(modified - created) <= ${UNTOUCHED} ORDER BY modified LIMIT ${MOST}`

/** What was begun and left: captures never looked at again, and tasks open for days. */
export async function findOpenLoops(query: IndexQuery, now: number): Promise<DigestLoopItem[]> {
  const captures = await rowsOf<{ path: string; modified: number }>(query, STALE_CAPTURES, [now - WEEK])
  const tasks = await rowsOf<ListedActionItem>(query, LIST_OPEN_TASKS, [TASKS])
  const loops: DigestLoopItem[] = [
    ...captures.map(({ path, modified }) => ({
      type: 'stale_capture' as const,
      notePath: path,
      noteTitle: noteBaseName(path),
      detail: 'Quick capture - never expanded',
      daysOld: Math.floor((now - modified) / DAY_MS),
    })),
    ...tasks
      .filter(({ days_open }) => days_open >= 3)
      .map(({ note_path, text, days_open }) => ({
        type: 'unchecked_todo' as const,
        notePath: note_path,
        noteTitle: noteBaseName(note_path),
        detail: text,
        daysOld: days_open,
      })),
  ]
  return loops.sort((one, other) => other.daysOld - one.daysOld).slice(0, MOST)
}
