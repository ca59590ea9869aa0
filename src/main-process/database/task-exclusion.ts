import { readFileSync, statSync } from 'node:fs'
import {
  isInExcludedFolder,
  parseTasksOfNote,
  taskExclusionOf,
  type ParsedNoteTask,
  type TaskExclusionSettings,
} from '#shared/markdown'

export interface TaskReader {
  /** The same object until the settings change. */
  loadTaskExclusionSettings(): TaskExclusionSettings
  isTaskExcludedPath(path: string): boolean
  /** With exclusions that were loaded before, many notes need no look at the settings file each. */
  parseTasksFromContent(text: string, path: string, exclusion?: TaskExclusionSettings): ParsedNoteTask[]
}

/**
 * Reads tasks under the user's exclusions. They come straight from the settings file, so that a change counts from
 * the next note on; the file is read again only when its time has changed.
 */
export function createTaskReader(settingsFile: string): TaskReader {
  const defaults = taskExclusionOf({})
  let cached: { mtimeMs: number; settings: TaskExclusionSettings } | undefined
  let warnedAbout = ''

  const loadTaskExclusionSettings = (): TaskExclusionSettings => {
    const status = statSync(settingsFile, { throwIfNoEntry: false })
    // A first start has no settings file yet.
    if (!status) return defaults
    if (cached?.mtimeMs === status.mtimeMs) return cached.settings
    try {
      const stored: unknown = JSON.parse(readFileSync(settingsFile, 'utf8'))
      cached = { mtimeMs: status.mtimeMs, settings: taskExclusionOf((stored ?? {}) as Record<string, unknown>) }
      return cached.settings
    } catch (error) {
      // Asked for every note: one line for each state of the file is enough.
      const state = `${status.mtimeMs} ${error}`
      if (state !== warnedAbout) {
        console.warn('[taskFolderExclusion] failed to load settings, using defaults', error)
      }
      warnedAbout = state
      return defaults
    }
  }

  return {
    loadTaskExclusionSettings,
    isTaskExcludedPath: (path) => isInExcludedFolder(path, loadTaskExclusionSettings().folders),
    parseTasksFromContent: (text, path, exclusion = loadTaskExclusionSettings()) =>
      parseTasksOfNote(text, path, exclusion),
  }
}
