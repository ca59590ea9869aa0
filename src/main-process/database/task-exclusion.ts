import { readFileSync, statSync } from 'node:fs'
import {
  isInExcludedFolder,
  parseTasksOfNote,
  taskExclusionOf,
  type ParsedNoteTask,
  type TaskExclusionSettings,
} from '#shared/markdown'

export interface TaskReader {
  /** Returns the same object until the settings change. */
  loadTaskExclusionSettings(): TaskExclusionSettings
  isTaskExcludedPath(path: string): boolean
  /**
   * Callers with many notes pass the `exclusion` that they have loaded, so that not every note reads the settings file.
   */
  parseTasksFromContent(text: string, path: string, exclusion?: TaskExclusionSettings): ParsedNoteTask[]
}

/**
 * Reads tasks and leaves out those that the user's settings exclude. The settings come from their file, which is read
 * again once it has changed.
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
      // This runs for every note, but one log line for each state of the file is enough.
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
