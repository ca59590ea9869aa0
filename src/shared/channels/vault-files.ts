import { request } from './define.ts'
import type { IpcResult } from './results.ts'

/** Files, folders and exports of the vault. */
export const vaultFilesChannels = {
  selectFolder: request<() => string | null>()('select-folder'),
  pathExists: request<(path: string) => boolean>()('path-exists'),
  createFreshVault: request<(request: { seedFiles: { name: string; content: string }[]; dirName?: string }) => IpcResult<{ path: string }>>()('create-fresh-vault'),
  readDirectory: request<(...args: any[]) => unknown>()('read-directory'),
  readFile: request<(path: string) => string | null>()('read-file'),
  writeFile: request<(path: string, content: string) => boolean>()('write-file'),
  deleteFile: request<(path: string) => IpcResult>()('delete-file'),
  renameFile: request<(...args: any[]) => unknown>()('rename-file'),
  createFolder: request<(...args: any[]) => unknown>()('create-folder'),
  showInFinder: request<(path: string) => boolean>()('show-in-finder'),
  showConfirmDialog: request<(request: { title: string; message: string; buttons?: string[] }) => number>()('show-confirm-dialog'),
  moveFile: request<(...args: any[]) => unknown>()('move-file'),
  importExternalFile: request<(...args: any[]) => unknown>()('import-external-file'),
  startNativeDrag: request<(path: string) => IpcResult>()('start-native-drag'),
  listVaultFolders: request<(...args: any[]) => unknown>()('list-vault-folders'),
  listSystemFonts: request<() => { ok: boolean; fonts: string[]; error?: string }>()('list-system-fonts'),
  exportToPdf: request<(...args: any[]) => unknown>()('export-to-pdf'),
  exportPresentationPdf: request<(...args: any[]) => unknown>()('export-presentation-pdf'),
  exportToHtml: request<(...args: any[]) => unknown>()('export-to-html'),
  exportToMarkdown: request<(...args: any[]) => unknown>()('export-to-markdown'),
  printNote: request<(html: string) => IpcResult>()('print-note'),
}
