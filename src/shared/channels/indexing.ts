import { request } from './define.ts'

/** Task rows of excluded folders. */
export const indexingChannels = {
  purgeTasksForExcludedFolders: request<(...args: any[]) => unknown>()('purge-tasks-for-excluded-folders'),
}
