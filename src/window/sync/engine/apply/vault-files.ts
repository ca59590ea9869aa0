import type { FileApi } from '#shared/files/index.ts'
import {
  filesLockedBelow,
  isAtOrBelow,
  pathIdentityKey,
  PROTECTED_FOLDER_MANIFEST_NAME,
  toAbsoluteVaultPath,
  toVaultRelativePath,
} from '#shared/paths/index.ts'
import { FOUNDATION_FILE_LIMITS } from '#shared/sync/binding/index.ts'
import { syncPathClass } from '#shared/sync/tree/index.ts'
import { FoundationFileApplyError } from './errors.ts'

/** The code of errors about files whose disk was taken out. */
export const DISK_AWAY = 'disk-away'

/** Identifies a content by its size and hash. */
export interface FileMeasure {
  byteLength: number
  sha256: string
}

export const isSameContent = (one: FileMeasure | null, other: FileMeasure | null): boolean =>
  one?.byteLength === other?.byteLength && one?.sha256 === other?.sha256

const REQUIRED = ['hashStableFile', 'readStableFileBytes', 'renameNoReplace', 'spelledPath'] as const
type RequiredFiles = FileApi & Required<Pick<FileApi, (typeof REQUIRED)[number]>>

const splitPath = (path: string) => {
  const slash = path.lastIndexOf('/')
  return { folder: path.slice(0, slash), name: path.slice(slash + 1) }
}

/** Reads and moves the files of a synced folder by their sync paths. It never overwrites or deletes a file. */
export class VaultFiles {
  readonly #files: RequiredFiles
  readonly #root: string
  #awayDisks: Promise<string[]> | null = null

  constructor(files: FileApi, root: string) {
    if (!REQUIRED.every((name) => files[name])) throw new FoundationFileApplyError('atomic-file-driver-required')
    this.#files = files as RequiredFiles
    this.#root = root
  }

  absolute(path: string): string {
    return toAbsoluteVaultPath(this.#root, path)
  }

  exists(path: string): Promise<boolean> {
    return this.#at(path, (absolute) => this.#files.exists(absolute))
  }

  /** Whether the file is being protected, locked or opened by another part of the program, so that it must not move now. */
  async isBeingChanged(path: string): Promise<boolean> {
    return (await this.#files.isBeingChanged?.(this.absolute(path))) ?? false
  }

  /** Returns size and hash of the file without transferring its content, or null if there is no file. */
  async measure(path: string): Promise<FileMeasure | null> {
    if (!(await this.exists(path))) return null
    return this.#at(path, (absolute) => this.#files.hashStableFile(absolute))
  }

  /** Measures a file that must exist. */
  async measurePlaced(path: string): Promise<FileMeasure | null> {
    try {
      return await this.#files.hashStableFile(this.absolute(path))
    } catch {
      return this.measure(path)
    }
  }

  async read(path: string): Promise<Uint8Array | null> {
    if (!(await this.exists(path))) return null
    return this.#at(path, (absolute) => this.#files.readStableFileBytes(absolute))
  }

  create(path: string, bytes: Uint8Array): Promise<void> {
    return this.#at(path, (absolute) => this.#files.writeFileBytesNoReplace(absolute, bytes))
  }

  async move(from: string, to: string): Promise<void> {
    await this.#at(to, (absolute) => this.#files.renameNoReplace(this.absolute(from), absolute))
  }

  /** Returns whether the file was moved. */
  async tryMove(from: string, to: string): Promise<boolean> {
    try {
      await this.#files.renameNoReplace(this.absolute(from), this.absolute(to))
      return true
    } catch {
      return false
    }
  }

  async createFolderOf(path: string): Promise<void> {
    // The folder may have changed its letter case just now. Sync stops at folders that differ only in letter case.
    if ((await this.localSpelling(path)) !== path) throw new FoundationFileApplyError('unsupported-entry')
    const { folder } = splitPath(path)
    if (folder) await this.#at(path, () => this.#files.mkdir(this.absolute(folder)))
  }

  /** Returns all files below a folder that sync would send. */
  async contentIn(folder: string): Promise<string[]> {
    const found: string[] = []
    if (!(await this.exists(folder))) return found
    for (const { name, isDirectory, isSymbolicLink } of await this.#files.readdir(this.absolute(folder))) {
      const path = `${folder}/${name}`
      if (isSymbolicLink || syncPathClass(path) !== 'content') continue
      if (isDirectory) found.push(...(await this.contentIn(path)))
      else found.push(path)
    }
    return found
  }

  /** Whether a locked file in the folder of these keys can only be read with them. */
  async needsKeys(keysPath: string): Promise<boolean> {
    try {
      const files = new Map((await this.contentIn(splitPath(keysPath).folder)).map((path) => [path, true]))
      for (const path of filesLockedBelow(keysPath, files)) {
        if (await this.#files.needsFolderKeys!(this.absolute(path))) return true
      }
      return false
    } catch {
      // What can't be read now may need them.
      return true
    }
  }

  /** Returns the protected folder whose keys open a locked file at this path, or null. */
  async folderOfKeys(path: string): Promise<string | null> {
    for (let { folder } = splitPath(path); folder; { folder } = splitPath(folder))
      if (await this.exists(`${folder}/${PROTECTED_FOLDER_MANIFEST_NAME}`)) return folder
    return null
  }

  /** Removes a folder if it is empty, and returns whether it is gone. */
  async removeEmptyFolder(path: string): Promise<boolean> {
    try {
      await this.#at(path, (absolute) => this.#files.removeEmptyDirectory!(absolute))
      return true
    } catch {
      return false
    }
  }

  /** Returns the path with the spelling of the disk, which may differ in letter case or Unicode form. */
  async localSpelling(path: string): Promise<string> {
    const spelled = await this.#at(path, (absolute) => this.#files.spelledPath(absolute))
    // Several files differ only in their spelling, and would be a single file on other devices. So none of them is
    // synced.
    if (spelled === null) throw new FoundationFileApplyError('unsupported-entry')
    return toVaultRelativePath(this.#root, spelled)
  }

  /** Returns the keys of the folders whose disks were taken out. */
  async #findAwayDisks(): Promise<string[]> {
    const folders = (await this.#files.findAwayDisks?.(this.#root)) ?? []
    return folders.map((folder) => pathIdentityKey(toVaultRelativePath(this.#root, folder)))
  }

  /**
   * Throws "disk-away" for a path on a disk that was taken out: its file only seems to be missing. Adds the reason to
   * other errors that concern a path, since errors of the main process don't contain it.
   */
  async #at<Result>(path: string, work: (absolute: string) => Promise<Result>): Promise<Result> {
    this.#awayDisks ??= this.#findAwayDisks()
    const key = pathIdentityKey(path)
    if ((await this.#awayDisks).some((disk) => isAtOrBelow(key, disk))) throw new FoundationFileApplyError(DISK_AWAY)
    try {
      return await work(this.absolute(path))
    } catch (error) {
      if (await this.#isUnsupported(path)) throw new FoundationFileApplyError('unsupported-entry')
      throw error
    }
  }

  /** Whether the path belongs to a link, a folder or a file that is too large for sync. */
  async #isUnsupported(path: string): Promise<boolean> {
    const names = path.slice(1).split('/')
    for (const [index, name] of names.entries()) {
      const folder = names.slice(0, index).join('/')
      const entries = await this.#files.readdir(this.absolute(folder && `/${folder}`)).catch(() => [])
      const entry = entries.find((other) => other.name === name)
      if (!entry) return false
      const isLast = index === names.length - 1
      if (entry.isSymbolicLink || entry.isDirectory === isLast) return true
      if (isLast && entry.size > FOUNDATION_FILE_LIMITS.maxReadBytes) return true
    }
    return false
  }
}
