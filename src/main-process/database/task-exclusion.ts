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
export function createTaskReader(settingsFile: string, getVaultPath: () => string | null = () => null): TaskReader {
  let cached: { state: string; settings: TaskExclusionSettings } | undefined

  const loadTaskExclusionSettings = (): TaskExclusionSettings => {
    // A first start has no settings file yet.
    const status = statSync(settingsFile, { throwIfNoEntry: false })
    const vault = getVaultPath()
    const state = `${status?.mtimeMs} ${vault}`
    if (cached?.state === state) return cached.settings
    let stored: unknown
    try {
      if (status) stored = JSON.parse(readFileSync(settingsFile, 'utf8'))
    } catch (error) {
      console.warn('[taskFolderExclusion] failed to load settings, using defaults', error)
    }
    cached = { state, settings: taskExclusionOf((stored ?? {}) as Record<string, unknown>, vault) }
    return cached.settings
  }

  return {
    loadTaskExclusionSettings,
    isTaskExcludedPath: (path) => isInExcludedFolder(path, loadTaskExclusionSettings()),
    parseTasksFromContent: (text, path, exclusion = loadTaskExclusionSettings()) =>
      parseTasksOfNote(text, path, exclusion),
  }
}
