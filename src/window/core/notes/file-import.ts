import { FileImportService, type ImportFiles, type ImportResult } from '#shared/files/index.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { createFsDriver, type FsDriver } from '../runtime/files.ts'

interface FileImportPort {
  fs?: ImportFiles
  isAvailable?(): boolean
  getPathForFile?(file: File): string | null
  /** Copies in the main process, which also encrypts what goes into a protected folder. */
  importExternalFile?(sourcePath: string, targetFolder: string): Promise<ImportResult>
}

let importFiles: FsDriver | undefined

const getImportFsDriver = (): FsDriver => (importFiles ??= createFsDriver())

function getFileImportPort(): FileImportPort {
  const bridge = findAppBridge()
  return (
    getPlatformPort<FileImportPort>('fileImport') ?? {
      fs: getImportFsDriver(),
      isAvailable: () => findAppBridge() !== undefined,
      getPathForFile: (file) => findAppBridge()?.getPathForFile?.(file) ?? null,
      importExternalFile: bridge?.importExternalFile,
    }
  )
}

export const fileImportController = {
  async create(sourcePath: string, targetFolder: string): Promise<ImportResult> {
    const { fs = getImportFsDriver(), isAvailable, importExternalFile } = getFileImportPort()
    if (isAvailable?.() === false) return { success: false, error: 'File access is not available' }
    if (importExternalFile) return importExternalFile(sourcePath, targetFolder)
    return FileImportService.create(fs, sourcePath, targetFolder)
  },
  canAccessFiles: (): boolean => getFileImportPort().isAvailable?.() ?? true,
  getPathForFile: (file: File): string | null => getFileImportPort().getPathForFile?.(file) ?? null,
}

export const isFileDrag = (transfer: Pick<DataTransfer, 'types'>): boolean => transfer.types.includes('Files')

/** On some platforms the file contains its path, on others the bridge returns it. */
export const droppedFilePath = (file: File & { path?: string }): string | null =>
  file.path || fileImportController.getPathForFile(file) || null

export function folderOfPath(path: string): string {
  const text = forwardSlashPath(path)
  const slash = text.lastIndexOf('/')
  return slash > 0 ? text.slice(0, slash) : path
}

export function folderLabel(path: string, vaultPath: string): string {
  const [folder, vault] = [forwardSlashPath(path), forwardSlashPath(vaultPath)]
  return folder === vault ? 'Vault Root' : folder.replace(`${vault}/`, () => '')
}
