import { MOST_SYNC_ITEMS } from '../sync-size.ts'
import type { FileInfo } from '../../channels/results.ts'
import type { FileApi } from '../../files/index.ts'
import {
  canonicalizeVaultPath,
  foldPathText,
  isAtOrBelow,
  normalizeSyncPath,
  pathBaseName,
  pathIdentityKey,
  toAbsoluteVaultPath,
  toVaultRelativePath,
} from '../../paths/index.ts'
import { FILE_REQUEST_FAILED, FOLDER_TOO_LARGE } from '../binding/files.ts'
import { sha256Hex } from '../sha256.ts'
import { FoundationObservationError } from './observation-error.ts'
import { classOfKey, syncPathClass } from './path-class.ts'

export interface TreeLimits {
  /** Files and folders, hidden ones too. */
  maxEntries: number
  maxFileBytes: number
  maxTotalBytes: number
  /** Names in a path. */
  maxDepth: number
}

/** No scanner can have larger ones. */
export const SYNC_TREE_LIMITS: Readonly<TreeLimits> = {
  maxEntries: MOST_SYNC_ITEMS,
  maxFileBytes: 10 * 1024 ** 2,
  maxTotalBytes: 10 * 1024 ** 3,
  maxDepth: 64,
}

export interface TreeEntry {
  /** From the root, beginning with "/". */
  path: string
  info: FileInfo
}

export interface SkippedEntry extends TreeEntry {
  reason: 'name-collision' | 'link' | 'too-large' | 'disk-away'
}

/** Found and skipped entries, both ordered by path. */
export interface TreeListing {
  found: TreeEntry[]
  skipped: SkippedEntry[]
}

interface FileContent {
  bytes: number
  sha256: string
}

export interface TreeSnapshot {
  files: ({ path: string } & FileContent)[]
  directories: string[]
  bytes: number
  /** Identifies all files and folders: equal trees have the same digest. */
  digest: string
}

type ListingApi = Pick<FileApi, 'readdir' | 'stat' | 'findAwayDisks'>
type ReadingApi = Pick<FileApi, 'readStableFileBytes' | 'stat'>
type SnapshotApi = ListingApi & ReadingApi & Pick<FileApi, 'hashStableFile'>

/** The main process reads no more at once for the window. */
const HASHES_AT_ONCE = 4
/** A file may change again within one tick of its clock, and its token would not tell. */
const SETTLED_MS = 2000

/** The main process doesn't tell the window why it could not read something. */
const isUnexplained = (error: unknown) => (error as Error).message === FILE_REQUEST_FAILED

const byPath = (one: { path: string }, other: { path: string }) =>
  one.path < other.path ? -1 : Number(one.path > other.path)

/**
 * Reads a file that was listed. One that has changed or gone since then is still being worked on, whatever the read
 * itself reports.
 */
export async function readListed<Result>(
  fileApi: Pick<FileApi, 'stat'>,
  { path, info }: TreeEntry,
  read: (absolutePath: string) => Promise<Result>,
): Promise<Result> {
  try {
    return await read(info.path)
  } catch (error) {
    const now = await fileApi.stat(info.path).catch(() => null)
    if (now?.changeToken !== info.changeToken) throw new FoundationObservationError('unstable-read', path)
    throw isUnexplained(error) ? new FoundationObservationError('unreadable-entry', path) : error
  }
}

/** Decides what of a folder is synced, and refuses trees that can't be. */
export class SyncTreeScanner {
  readonly root: string
  readonly limits: Readonly<TreeLimits>
  readonly #exclusions: readonly string[]
  /** What files held in earlier snapshots: they are read again only when they have changed since. */
  readonly #contents = new Map<string, { changeToken: string; content: FileContent }>()

  constructor(root: string, limits: Readonly<TreeLimits> = SYNC_TREE_LIMITS, exclusions: readonly string[] = []) {
    const names = Object.keys(SYNC_TREE_LIMITS) as (keyof TreeLimits)[]
    const isSound = names.every(
      (name) => Number.isSafeInteger(limits[name]) && limits[name] >= 1 && limits[name] <= SYNC_TREE_LIMITS[name],
    )
    if (!isSound) throw new FoundationObservationError('invalid-limits')
    this.root = canonicalizeVaultPath(root)
    this.limits = { ...limits }
    this.#exclusions = exclusions.map((path) => {
      if (!isNormalized(path)) throw new FoundationObservationError('invalid-exclusion')
      return pathIdentityKey(path)
    })
  }

  explicitlyExcluded(path: string): boolean {
    return this.#exclusions.length > 0 && this.#isKeyExcluded(pathIdentityKey(path))
  }

  #isKeyExcluded(key: string): boolean {
    return this.#exclusions.some((excluded) => isAtOrBelow(key, excluded))
  }

  isExcluded(path: string): boolean {
    return syncPathClass(path) !== 'content' || this.explicitlyExcluded(path)
  }

  async listWithSkipped(fileApi: ListingApi): Promise<TreeListing> {
    const { maxEntries, maxDepth, maxFileBytes } = this.limits
    const keys = new Map<string, TreeEntry | null>()
    const colliding = new Set<string>()
    const found: TreeEntry[] = []
    const skipped = await this.#awayDisks(fileApi)
    const away = new Set(skipped.map(({ path }) => pathIdentityKey(path)))

    const list = async (folder: string, depth: number): Promise<void> => {
      if (depth > maxDepth) throw new FoundationObservationError('depth-limit', folder)
      const absoluteFolder = toAbsoluteVaultPath(this.root, folder)
      for (const info of await readFolder(fileApi, absoluteFolder, folder)) {
        const path = `${folder === '/' ? '' : folder}/${info.name}`
        if (!isName(info.name) || info.path !== `${absoluteFolder}/${info.name}`) {
          throw new FoundationObservationError('invalid-entry', path)
        }
        // The path is normalized as it is: there may be thousands.
        const key = foldPathText(path)
        if (this.#isKeyExcluded(key) || away.has(key)) continue
        const kind = classOfKey(path, key)
        if (kind === 'private') continue
        if (kind === 'alias') throw new FoundationObservationError('reserved-path-alias', path)
        if (kind === 'container' && !info.isDirectory) throw new FoundationObservationError('reserved-path-kind', path)

        if (keys.has(key)) {
          if (info.isDirectory || keys.get(key)?.info.isDirectory) {
            throw new FoundationObservationError('path-collision', path)
          }
          colliding.add(key)
          skipped.push({ path, info, reason: 'name-collision' })
          continue
        }
        keys.set(key, null)
        if (keys.size > maxEntries) throw new FoundationObservationError('entry-limit')
        if (info.isSymbolicLink) {
          skipped.push({ path, info, reason: 'link' })
        } else if (!info.isDirectory && info.size > maxFileBytes) {
          skipped.push({ path, info, reason: 'too-large' })
        } else if (!info.isDirectory && depth === maxDepth) {
          throw new FoundationObservationError('depth-limit', path)
        } else {
          const entry = { path, info }
          keys.set(key, entry)
          if (path !== '/.yorv') found.push(entry)
          if (info.isDirectory) await list(path, depth + 1)
        }
      }
    }

    await list('/', 0)
    const isAlone = ({ path }: TreeEntry) => !colliding.has(pathIdentityKey(path))
    if (colliding.size > 0) {
      for (const entry of found) if (!isAlone(entry)) skipped.push({ ...entry, reason: 'name-collision' })
    }
    return { found: (colliding.size > 0 ? found.filter(isAlone) : found).sort(byPath), skipped: skipped.sort(byPath) }
  }

  /** Whatever is in these folders now, their files are on the disks. */
  async #awayDisks(fileApi: ListingApi): Promise<SkippedEntry[]> {
    const folders = (await fileApi.findAwayDisks?.(this.root)) ?? []
    return folders.map((folder) => {
      const path = toVaultRelativePath(this.root, folder)
      const never = new Date(0)
      const times = { modified: never, created: never, changeToken: '' }
      const info = {
        name: pathBaseName(path),
        path: folder,
        isDirectory: true,
        isSymbolicLink: false,
        size: 0,
        ...times,
      }
      return { path, info, reason: 'disk-away' }
    })
  }

  async list(fileApi: ListingApi): Promise<TreeEntry[]> {
    return (await this.listWithSkipped(fileApi)).found
  }

  async read(fileApi: Pick<FileApi, 'readStableFileBytes'>, path: string): Promise<Uint8Array> {
    if (this.isExcluded(path)) throw new FoundationObservationError('excluded-path', path)
    const bytes = await fileApi.readStableFileBytes!(toAbsoluteVaultPath(this.root, path))
    if (!(bytes instanceof Uint8Array) || bytes.length > this.limits.maxFileBytes) {
      throw new FoundationObservationError('file-size-limit', path)
    }
    return bytes
  }

  /** Equal texts mean equal listings: of names alone, or also of what is known about the files. */
  shape(entries: readonly TreeEntry[], withDetails: boolean): string {
    return JSON.stringify(
      entries.map(({ path, info }) =>
        withDetails && !info.isDirectory
          ? [path, false, info.size, info.modified.getTime(), info.changeToken ?? null]
          : [path, info.isDirectory],
      ),
    )
  }

  /** The same for the names in a whole listing. */
  listingShape({ found, skipped }: TreeListing): string {
    return this.shape([...found, ...skipped], false)
  }

  async snapshot(fileApi: SnapshotApi): Promise<TreeSnapshot> {
    const entries = await this.list(fileApi)
    // Otherwise a file could be missing that was moved while the list was made.
    if (this.shape(await this.list(fileApi), false) !== this.shape(entries, false)) {
      throw new FoundationObservationError('listing-changed')
    }
    const directories = entries.filter(({ info }) => info.isDirectory).map(({ path }) => path)
    const files: TreeSnapshot['files'] = []
    let bytes = 0

    const waiting = entries.filter(({ info }) => !info.isDirectory).entries()
    const work = async () => {
      for (const [index, entry] of waiting) {
        const content = await this.#contentOf(fileApi, entry)
        bytes += content.bytes
        if (bytes > this.limits.maxTotalBytes) throw new FoundationObservationError('total-size-limit')
        files[index] = { path: entry.path, ...content }
      }
    }
    await Promise.all(Array.from({ length: HASHES_AT_ONCE }, work))

    return { files, directories, bytes, digest: sha256Hex(JSON.stringify({ files, directories })) }
  }

  async #contentOf(fileApi: SnapshotApi, entry: TreeEntry): Promise<FileContent> {
    const { changeToken, modified } = entry.info
    const known = this.#contents.get(entry.path)
    if (known?.changeToken === changeToken) return known.content
    const content = await this.#hash(fileApi, entry)
    if (changeToken && Date.now() - modified.getTime() > SETTLED_MS)
      this.#contents.set(entry.path, { changeToken, content })
    return content
  }

  /** Hashes the file in the process that can read it, if possible, without transferring its content. */
  async #hash(fileApi: SnapshotApi, entry: TreeEntry): Promise<FileContent> {
    return readListed(fileApi, entry, async (absolutePath) => {
      if (!fileApi.hashStableFile) {
        const content = await this.read(fileApi, entry.path)
        return { bytes: content.length, sha256: sha256Hex(content) }
      }
      const { byteLength, sha256 } = await fileApi.hashStableFile(absolutePath)
      if (byteLength > this.limits.maxFileBytes) throw new FoundationObservationError('file-size-limit', entry.path)
      return { bytes: byteLength, sha256 }
    })
  }
}

const isName = (name: string) => !/[/\\\u0000-\u001F\u007F-\u009F]/.test(name) && !/^\.{0,2}$/.test(name)

function isNormalized(path: string): boolean {
  try {
    return normalizeSyncPath(path) === path
  } catch {
    return false
  }
}

/**
 * Reports a single folder with too many entries like a vault with too many, since this makes no difference for the
 * user.
 */
async function readFolder(fileApi: ListingApi, absolutePath: string, path: string): Promise<FileInfo[]> {
  try {
    return await fileApi.readdir(absolutePath)
  } catch (error) {
    if ((error as Error).message === FOLDER_TOO_LARGE) throw new FoundationObservationError('entry-limit')
    if (!isUnexplained(error)) throw error
    const isThere = await fileApi.stat(absolutePath).then(
      ({ isDirectory }) => isDirectory,
      () => false,
    )
    throw new FoundationObservationError(isThere ? 'unreadable-entry' : 'listing-changed', path)
  }
}
