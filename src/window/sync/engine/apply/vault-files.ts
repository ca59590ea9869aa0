import type { FileApi } from '#shared/files/index.ts'
import { toAbsoluteVaultPath, toVaultRelativePath } from '#shared/paths/index.ts'
import { FOUNDATION_FILE_LIMITS } from '#shared/sync/binding/index.ts'
import { FoundationFileApplyError } from './errors.ts'

/** Distinguishes one content from another. */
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

/** The files of a synced folder by their sync paths. No file is ever overwritten or deleted. */
export class VaultFiles {
  readonly #files: RequiredFiles
  readonly #root: string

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

  /** What the file holds, without fetching it; null when there is none. */
  async measure(path: string): Promise<FileMeasure | null> {
    if (!(await this.exists(path))) return null
    return this.#at(path, (absolute) => this.#files.hashStableFile(absolute))
  }

  /** For a file that must be there. */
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

  /** Whether it succeeded. */
  async tryMove(from: string, to: string): Promise<boolean> {
    try {
      await this.#files.renameNoReplace(this.absolute(from), this.absolute(to))
      return true
    } catch {
      return false
    }
  }

  async createFolderOf(path: string): Promise<void> {
    // The folder may have got another letter case just now. Sync stops where two differ only in that.
    if ((await this.localSpelling(path)) !== path) throw new FoundationFileApplyError('unsupported-entry')
    const { folder } = splitPath(path)
    if (folder) await this.#at(path, () => this.#files.mkdir(this.absolute(folder)))
  }

  /** Whether it is gone. One that holds anything stays. */
  async removeEmptyFolder(path: string): Promise<boolean> {
    try {
      await this.#files.removeEmptyDirectory!(this.absolute(path))
      return true
    } catch {
      return false
    }
  }

  /** The path as the folder spells its names, where these differ only in letter case or Unicode form. */
  async localSpelling(path: string): Promise<string> {
    const spelled = await this.#at(path, (absolute) => this.#files.spelledPath(absolute))
    // Several files would be one on other devices: none of them is synced.
    if (spelled === null) throw new FoundationFileApplyError('unsupported-entry')
    return toVaultRelativePath(this.#root, spelled)
  }

  /** Failures of the main process don't say what is wrong with a path. */
  async #at<Result>(path: string, work: (absolute: string) => Promise<Result>): Promise<Result> {
    try {
      return await work(this.absolute(path))
    } catch (error) {
      if (await this.#isUnsupported(path)) throw new FoundationFileApplyError('unsupported-entry')
      throw error
    }
  }

  /** Whether a link, a folder, or a file too large for sync is in the way. */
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
