import { request } from './define.ts'

/** Task rows of excluded folders. */
export const indexingChannels = {
  purgeTasksForExcludedFolders: request<() => { purgedNotePaths: string[]; orphanedCount: number }>()(
    'purge-tasks-for-excluded-folders',
  ),
}
