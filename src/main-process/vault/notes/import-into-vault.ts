import { FileImportService, type ImportResult } from '#shared/files/index.ts'
import { resolvePathAliases, type FileApi } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'
import { copyWithoutReplacing } from './copy-without-replacing.ts'

/** Replaces nothing, and refuses to copy a folder into itself, even through links. */
export const importIntoVault = (files: FileApi, source: string, targetFolder: string): Promise<ImportResult> =>
  FileImportService.create(
    {
      ...files,
      copyFile: (from, to) => copyWithoutReplacing(files, from, to),
      isInside: (path, folder) => isPathInside(resolvePathAliases(path)[1], resolvePathAliases(folder)[1]),
    },
    source,
    targetFolder,
  )
