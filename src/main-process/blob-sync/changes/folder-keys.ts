import type { FileApi } from '#shared/files/index.ts'
import {
  filesLockedBelow,
  forwardSlashPath,
  isProtectionManifestPath,
  pathDirName,
  toAbsoluteVaultPath,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import type { TrackedRow } from '../ground/index.ts'
import type { VaultMutationContext } from '../run/types.ts'

const QUIET_MS = 5000

/**
 * Returns the files that only the keys at a path open. The keys of a protected folder are a file of their own: one
 * device may remove the password, and so the keys, while another one still writes a note there.
 */
export async function filesNeedingKeys(fs: FileApi, vaultDir: string, keysPath: string): Promise<string[]> {
  const root = withoutClosingSlashes(forwardSlashPath(vaultDir))
  const files = new Map(
    (await fs.scanDir(root + pathDirName(keysPath))).map(({ path }) => [path.slice(root.length), path]),
  )
  const found: string[] = []
  for (const path of filesLockedBelow(keysPath, files))
    if (await fs.needsFolderKeys!(files.get(path)!)) found.push(path)
  return found
}

/** After another device has renamed a protected folder: files that were added here meanwhile stay, and need the keys, too. */
export async function copyNeededKeys(
  { fs, vaultDir }: Pick<VaultMutationContext, 'fs' | 'vaultDir'>,
  oldPath: string,
  newPath: string,
): Promise<void> {
  const [from, to] = [newPath, oldPath].map((path) => toAbsoluteVaultPath(vaultDir, path)) as [string, string]
  if ((await fs.exists(to)) || (await filesNeedingKeys(fs, vaultDir, oldPath)).length === 0) return
  await fs.writeFileBytesNoReplace(to, await fs.readFileBytes(from))
}

/** Returns the keys that are gone although a file needs them. */
export async function missingKeys(
  fs: FileApi,
  vaultDir: string,
  rows: readonly TrackedRow[],
  localFiles: ReadonlyMap<string, string>,
): Promise<string[]> {
  const missing: string[] = []
  for (const { file_path: path } of rows) {
    if (!isProtectionManifestPath(path) || localFiles.has(path)) continue
    const folder = toAbsoluteVaultPath(vaultDir, pathDirName(path))
    if (!(await fs.exists(folder))) continue
    // Perhaps somebody is just deleting or moving the whole folder, and the keys went first.
    const isQuiet = Date.now() - (await fs.stat(folder)).modified.getTime() > QUIET_MS
    if (isQuiet && (await filesNeedingKeys(fs, vaultDir, path)).length > 0) missing.push(path)
  }
  return missing
}
