import { isDeepStrictEqual } from 'node:util'
import { isInExcludedFolder, taskExclusionOf, type TaskExclusionSettings } from '#shared/markdown'
import { type IndexDatabase, TASKS_READ_BY } from '../database/index.ts'

type Given = Pick<IndexDatabase, 'getDb' | 'getPreference' | 'setPreference' | 'loadTaskExclusionSettings'>

/**
 * Notes that have tasks now, or other ones, because the user changed what counts as a task: they are indexed again when
 * the vault is listed next.
 */
export function followTaskSettings(index: Given): void {
  const now = index.loadTaskExclusionSettings()
  const stored = index.getPreference(TASKS_READ_BY)
  const before = stored ? (JSON.parse(stored) as TaskExclusionSettings) : taskExclusionOf({})
  if (isDeepStrictEqual(now, before)) return
  const paths = index.getDb().prepare('SELECT path FROM notes').pluck().all() as string[]
  const isConcerned = (path: string) => {
    const isExcluded = isInExcludedFolder(path, now)
    if (isExcluded !== isInExcludedFolder(path, before)) return true
    return !isExcluded && now.globalFilter !== before.globalFilter
  }
  index
    .getDb()
    .prepare('UPDATE notes SET indexed_modified = NULL WHERE path IN (SELECT value FROM json_each(?))')
    .run(JSON.stringify(paths.filter(isConcerned)))
  index.setPreference(TASKS_READ_BY, JSON.stringify(now))
}
