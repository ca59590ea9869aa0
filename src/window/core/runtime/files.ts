import type { FileInfo } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'

/** Files of the vault, by absolute path; the main process refuses every other. */
export interface FsDriver {
  readFile(path: string): Promise<string>
  writeFile(path: string, text: string): Promise<void>
  deleteFile(path: string): Promise<void>
  rename(oldPath: string, newPath: string): Promise<void>
  mkdir(path: string): Promise<void>
  exists(path: string): Promise<boolean>
  isSameFile(path: string, other: string): Promise<boolean>
  stat(path: string): Promise<FileInfo>
  scanDir(path: string, skippedNames?: string[]): Promise<FileInfo[]>
}

export const createFsDriver = (): FsDriver => ({
  readFile: (path) => requireAppBridge().runtimeFsReadFile(path),
  writeFile: (path, text) => requireAppBridge().runtimeFsWriteFile(path, text),
  deleteFile: (path) => requireAppBridge().runtimeFsDeleteFile(path),
  rename: (oldPath, newPath) => requireAppBridge().runtimeFsRename(oldPath, newPath),
  mkdir: (path) => requireAppBridge().runtimeFsMkdir(path),
  exists: (path) => requireAppBridge().runtimeFsExists(path),
  isSameFile: (path, other) => requireAppBridge().runtimeFsIsSameFile(path, other),
  stat: (path) => requireAppBridge().runtimeFsStat(path),
  scanDir: (path, skippedNames) => requireAppBridge().runtimeFsScanDir(path, skippedNames),
})
