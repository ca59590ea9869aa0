import { request } from './define.ts'

/** Notes and folders under a password. */
export const protectedFilesChannels = {
  protectedFileInfo: request<(...args: any[]) => unknown>()('protected-file-info'),
  protectPath: request<(...args: any[]) => unknown>()('protect-path'),
  accessProtectedPath: request<(...args: any[]) => unknown>()('access-protected-path'),
  removeProtection: request<(...args: any[]) => unknown>()('remove-protection'),
  closeProtectedPath: request<(...args: any[]) => unknown>()('close-protected-path'),
  listProtectedSessions: request<(...args: any[]) => unknown>()('list-protected-sessions'),
}
