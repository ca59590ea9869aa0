import { type Dirent, type FSWatcher, lstatSync, readdirSync, type Stats, statSync, watch } from 'node:fs'
import { basename, dirname, join, sep } from 'node:path'
import { foldPathText, LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import { isAccessDenied, isListedSo, keepTurnShort } from '../vault/files/index.ts'

export type Hint = 'add' | 'change' | 'remove'

interface Options {
  /** Folders so far below the root are the last that are watched. */
  depth: number
  /** Entries that are passed over, folders with all they hold. */
  isIgnored(name: string, isDirectory: boolean): boolean
  /** Ignored files whose names are remembered all the same. */
  isUnlisted(name: string): boolean
  /** What happens to a file, and what goes, is reported once nothing more has happened for so long. */
  settleMs: number
  /** False when more would be too much just now; the rest is reported later. */
  hasRoom(): boolean
  onEvent(path: string, hint: Hint): void
  /** The root was moved, deleted or unmounted: nothing more is heard of it. */
  onRootLost(): void
  onError(error: unknown): void
}

interface Folder {
  depth: number
  inode: number
  watcher: FSWatcher
  files: Set<string>
  folders: Set<string>
  unlisted?: Set<string>
}

const RETRY_MS = 100
const LONGEST_TURN_MS = 8

const isGone = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)

function statusOf(path: string): Stats | undefined {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false })
    return status && isListedSo(path) ? status : undefined
  } catch {
    // A file has taken the place of its folder, or the folder may not be read any more.
    return
  }
}

/**
 * Reports what happens below a folder; links are not followed. It watches folders, not files, and remembers no more
 * than their names: with 100,000 files, watching each of them would block the program for seconds.
 */
export class TreeWatcher {
  private readonly folders = new Map<string, Folder>()
  /** When each path that has changed or gone will have settled, the next one first; by a clock that nobody sets. */
  private readonly settling = new Map<string, number>()
  private readonly due = new Map<string, Hint>()
  private timer: NodeJS.Timeout | undefined
  private closed = false
  private readonly root: string
  private readonly options: Options

  constructor(root: string, options: Options) {
    this.root = root
    this.options = options
  }

  /** Resolves when everything is watched. Nothing is reported of what is there already. */
  async start(): Promise<void> {
    await this.addFolder(this.root, 0, false)
  }

  close(): void {
    this.closed = true
    clearTimeout(this.timer)
    for (const { watcher } of this.folders.values()) watcher.close()
    this.folders.clear()
  }

  /** Whether the file was there when last heard of it, or will be reported. */
  knowsFile(path: string): boolean {
    const slash = path.lastIndexOf(sep)
    const isListed = this.folders.get(path.slice(0, slash))?.files.has(path.slice(slash + 1)) ?? false
    return isListed || this.settling.has(path)
  }

  /** Whether any folder holds a listed file with this name, maybe an encrypted one. */
  hasFileNamed(name: string): boolean {
    for (const { files } of this.folders.values())
      if (files.has(name) || files.has(name + LOCKED_FILE_SUFFIX)) return true
    return false
  }

  listFolders = (): Iterable<string> => this.folders.keys()

  /**
   * The unlisted files with this name. If none is written exactly so, letter case and Unicode forms don't count, which
   * takes some 20 ms for 100,000 files.
   */
  findUnlisted(name: string): string[] {
    const found: string[] = []
    for (const [path, { unlisted }] of this.folders) if (unlisted?.has(name)) found.push(join(path, name))
    if (found.length) return found
    const wanted = foldPathText(name)
    for (const [path, { unlisted = [] }] of this.folders)
      for (const other of unlisted) if (foldPathText(other) === wanted) found.push(join(path, other))
    return found
  }

  private async addFolder(path: string, depth: number, report: boolean): Promise<void> {
    await keepTurnShort()
    if (this.closed) return
    let entries: Dirent[]
    try {
      const inode = statSync(path).ino
      // Watched before it is listed: what comes meanwhile is heard of twice, not never.
      const watcher = watch(path, (event, name) => {
        if (event === 'rename' && path === this.root && this.isAboutRoot(name)) this.options.onRootLost()
        else if (name) this.look(path, name)
      })
      watcher.on('error', (error) => isGone(error) || this.options.onError(error))
      this.folders.set(path, { depth, inode, watcher, files: new Set(), folders: new Set() })
      entries = readdirSync(path, { withFileTypes: true })
    } catch (error) {
      // One that may not be read, such as a disk's lost+found, must not silence the rest. Once it may, an event tells.
      if (path === this.root || !(isGone(error) || isAccessDenied(error))) throw error
      return this.removeFolder(path)
    }
    for (const entry of entries) {
      if (entry.isDirectory()) await this.meetFolder(path, entry.name, report)
      else this.meetFile(path, entry.name, report)
    }
  }

  private async meetFolder(parent: string, name: string, report: boolean): Promise<void> {
    const folder = this.folders.get(parent)
    if (!folder || folder.folders.has(name) || folder.depth === this.options.depth) return
    if (this.options.isIgnored(name, true)) return
    folder.folders.add(name)
    const path = join(parent, name)
    if (report) this.report(path, 'add')
    await this.addFolder(path, folder.depth + 1, report)
  }

  private meetFile(parent: string, name: string, report: boolean): void {
    const folder = this.folders.get(parent)
    if (folder && this.options.isUnlisted(name)) (folder.unlisted ??= new Set()).add(name)
    if (this.options.isIgnored(name, false)) return
    if (report) this.settle(join(parent, name))
    else folder?.files.add(name)
  }

  /** What happens to the root itself comes under its own name, which an entry may have as well. */
  private isAboutRoot(name: string | null): boolean {
    if (name !== basename(this.root)) return false
    const root = this.folders.get(this.root)
    if (!root || root.files.has(name) || root.folders.has(name)) return false
    return !lstatSync(join(this.root, name), { throwIfNoEntry: false })
  }

  /** Reports what has happened to an entry of a folder, if anything is new about it. */
  look(parent: string, name: string): void {
    const folder = this.folders.get(parent)
    if (!folder || (this.options.isIgnored(name, true) && this.options.isIgnored(name, false))) return
    const path = join(parent, name)
    try {
      const status = lstatSync(path, { throwIfNoEntry: false })
      // Another folder may already bear the name of one that has gone.
      if (folder.folders.has(name) && status?.ino !== this.folders.get(path)?.inode) {
        folder.folders.delete(name)
        this.removeFolder(path)
        this.settle(path)
      }
      if (status?.isDirectory()) this.meetFolder(parent, name, true).catch(this.options.onError)
      else if (status) this.meetFile(parent, name, true)
      else if (folder.unlisted?.delete(name)) return
      // The windows know a note that they have just made before it has settled.
      else if (folder.files.delete(name) || this.settling.has(path)) this.settle(path)
    } catch (error) {
      this.options.onError(error)
    }
  }

  /** No other event reports what a folder took along that was moved away. */
  private removeFolder(path: string): void {
    const folder = this.folders.get(path)
    if (!folder) return
    this.folders.delete(path)
    folder.watcher.close()
    for (const name of folder.files) this.settle(join(path, name))
    for (const name of folder.folders) {
      this.removeFolder(join(path, name))
      this.settle(join(path, name))
    }
  }

  private settle(path: string): void {
    this.settling.delete(path)
    this.settling.set(path, performance.now() + this.options.settleMs)
    this.timer ??= setTimeout(() => this.flush(), this.options.settleMs)
  }

  private report(path: string, hint: Hint): void {
    this.due.set(path, hint)
    if (this.due.size > 1) return
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.flush(), 0)
  }

  private flush(): void {
    const start = performance.now()
    const isLong = () => performance.now() - start > LONGEST_TURN_MS
    for (const [path, at] of this.settling) {
      if (at > start || isLong()) break
      this.settling.delete(path)
      this.reportSettled(path)
    }
    for (const [path, hint] of this.due) {
      if (isLong() || !this.options.hasRoom()) break
      this.due.delete(path)
      this.options.onEvent(path, hint)
    }
    const [next] = this.settling.values()
    const wait = this.due.size > 0 ? RETRY_MS : next === undefined ? null : Math.max(next - performance.now(), 0)
    this.timer = wait === null || this.closed ? undefined : setTimeout(() => this.flush(), wait)
  }

  /** Other programs delete files and write them anew: only what is missing by now has gone. */
  private reportSettled(path: string): void {
    const files = this.folders.get(dirname(path))?.files
    const name = basename(path)
    const status = statusOf(path)
    if (!status) {
      files?.delete(name)
      this.due.set(path, 'remove')
    } else if (files && !status.isDirectory()) {
      this.due.set(path, files.has(name) ? 'change' : 'add')
      files.add(name)
    }
  }
}
