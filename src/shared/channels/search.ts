import { request } from './define.ts'

/** Find in files. */
export const searchChannels = {
  findInFiles: request<(...args: any[]) => unknown>()('find-in-files'),
  cancelFindInFiles: request<(...args: any[]) => unknown>()('cancel-find-in-files'),
}
