import type { FileApi } from '#shared/files/index.ts'
import {
  isLockedFilePath,
  LOCKED_FILE_SUFFIX,
  pathBaseName,
  pathDirName,
  stripLockedSuffix,
  toAbsoluteVaultPath,
} from '#shared/paths/index.ts'
import { movedIntoProtection } from '#shared/sync/moved-into-protection.ts'
import type { RunToken, SyncJournal } from '../journal/index.ts'
import type { NotePort } from '../platform/index.ts'

const DAY = 24 * 60 * 60_000

const RETENTION_POLICY = {
  bodyMs: 30 * DAY,
  recoveryFolderMs: 7 * DAY,
  intervalMs: DAY,
  pageSize: 64,
  maxPages: 20,
} as const

const RESOLUTION = 'resolution:'
const KEYS_AT_ONCE = 256
const KINDS = { intents: '', resolutions: RESOLUTION } as const
/** Between two looks for notes that were protected in their folder since sync displaced a text of theirs. */
const PROTECTED_INTERVAL = 10 * 60_000

export interface RetentionSweeperOptions {
  journal: SyncJournal
  root: string
  withFiles<Result>(work: (files: FileApi) => Promise<Result>): Promise<Result>
  notes: Pick<NotePort, 'protected'>
}

export interface SweepResult {
  ran: boolean
  compacted: number
  foldersRemoved: number
  more: boolean
}

/**
 * Once a day removes old versions from the journal, and from the vault the folders that hold what sync displaced. Of notes
 * that were protected, those go with the pass that tells, and so do the words in the index.
 */
export class RetentionSweeper {
  readonly #options: RetentionSweeperOptions
  #lookedAt = -PROTECTED_INTERVAL
  /** What the passes changed since then: protected files by the names of their plain ones, and items by their paths. */
  readonly #protectedNames = new Set<string>()
  readonly #items = new Map<string, readonly string[]>()
  /** Protected files that other devices have created. */
  readonly #created = new Set<string>()

  constructor(options: RetentionSweeperOptions) {
    this.#options = options
  }

  /** Tells of files that a pass has sent or received. */
  changed(paths: readonly string[], itemId?: string): void {
    for (const path of paths)
      if (isLockedFilePath(path)) this.#protectedNames.add(stripLockedSuffix(pathBaseName(path)))
    if (itemId) this.#items.set(itemId, paths)
  }

  /** Tells of files that another device has created. */
  created(paths: readonly string[]): void {
    this.changed(paths)
    for (const path of paths) if (isLockedFilePath(path)) this.#created.add(path)
  }

  async sweep(run: RunToken, now: number): Promise<SweepResult> {
    const { journal } = this.#options
    await this.#lookForProtected(run, now)
    const { bodyMs, intervalMs, pageSize, maxPages } = RETENTION_POLICY
    let compacted = 0
    let more = false
    let ran = false
    for (let page = 0; page < maxPages; page++) {
      const force = page > 0
      const result = await journal.compactHistory(run, now, { retentionMs: bodyMs, intervalMs, limit: pageSize, force })
      if (!result.ran) break
      ran = true
      compacted += result.compacted
      more = result.more
      if (!more) break
    }
    if (!ran) return { ran, compacted, foldersRemoved: 0, more }
    return { ran, compacted, foldersRemoved: await this.#removeDue(run, now), more }
  }

  /** Each page locks the folder for itself, since there may be thousands after the first sync. */
  async #removeDue(run: RunToken, now: number): Promise<number> {
    const { journal, withFiles } = this.#options
    const { recoveryFolderMs, pageSize } = RETENTION_POLICY
    let count = 0
    for (;;) {
      const due = await journal.dueRecoveryArtifacts(run, now - recoveryFolderMs, pageSize)
      if (due.length === 0) return count
      const removed = await withFiles((files) => this.#removeFolders(files, due))
      // What can't be removed would stay due.
      if (removed.length === 0) return count
      await journal.recoveryArtifactsRemoved(run, removed, now)
      count += removed.length
    }
  }

  /**
   * To protect a note, or to move it into a protected folder, deletes its file and creates one that is named after it.
   * Notes of the same name as a protected one are common, so those that were only deleted keep what sync displaced.
   */
  async #lookForProtected(run: RunToken, now: number): Promise<void> {
    const { root, withFiles, notes } = this.#options
    const named = [...this.#items].filter(([, paths]) =>
      paths.some((path) => this.#protectedNames.has(pathBaseName(path))),
    )
    // The clock may have been set back.
    const isDue = Math.abs(now - this.#lookedAt) >= PROTECTED_INTERVAL
    if (!isDue && named.length === 0) return
    const gone = new Set<string>()
    await withFiles(async (files) => {
      for (const [itemId, paths] of named) {
        // The words that were written in it meanwhile may be elsewhere now.
        const old = paths.filter((path) => this.#protectedNames.has(pathBaseName(path)))
        const found = await Promise.all(old.map((path) => files.exists(toAbsoluteVaultPath(root, path))))
        if (!found.includes(true)) gone.add(itemId)
      }
      if (isDue || gone.size > 0) await this.#removeOfProtected(files, run, gone)
    })
    const paths = [...gone].flatMap((itemId) => this.#items.get(itemId)!)
    // The index looks itself for a protected file in the same place.
    const moved = movedIntoProtection(paths, this.#created)
    // All at once, since the index goes through whole tables for each call.
    await Promise.all(Array.from(moved, ([path, target]) => notes.protected(path, target)))
    for (const itemId of gone) this.#items.delete(itemId)
    if (!isDue) return
    this.#lookedAt = now
    this.#protectedNames.clear()
    this.#created.clear()
    this.#items.clear()
  }

  async #removeOfProtected(files: FileApi, run: RunToken, items: ReadonlySet<string>): Promise<void> {
    const { journal, root } = this.#options
    const absolute = (path: string) => toAbsoluteVaultPath(root, path)
    const listed = new Map<string, Set<string>>()
    async function namesIn(folder: string): Promise<Set<string>> {
      let names = listed.get(folder)
      if (!names) {
        const entries = (await files.exists(folder)) ? await files.readdir(folder) : []
        names = new Set(entries.map(({ name }) => name))
        listed.set(folder, names)
      }
      return names
    }
    for (const [folder, prefix] of Object.entries(KINDS)) {
      const names = await namesIn(absolute(`/.yorv/sync-foundation/${journal.binding.bindingId}/${folder}`))
      const keys = [...names].map((name) => prefix + name)
      for (let from = 0; from < keys.length; from += KEYS_AT_ONCE) {
        const ofProtected = new Set<string>()
        for (const { key, itemId, path } of await journal.recoveredPaths(run, keys.slice(from, from + KEYS_AT_ONCE))) {
          const file = absolute(path)
          const [name, names] = [pathBaseName(file), await namesIn(pathDirName(file))]
          if (items.has(itemId) || (names.has(name + LOCKED_FILE_SUFFIX) && !names.has(name))) ofProtected.add(key)
        }
        await this.#removeFolders(files, [...ofProtected])
      }
    }
  }

  async #removeFolders(files: FileApi, keys: readonly string[]): Promise<string[]> {
    const removed: string[] = []
    for (const key of keys) {
      const folder = key.startsWith(RESOLUTION) ? `resolutions/${key.slice(RESOLUTION.length)}` : `intents/${key}`
      const path = `/.yorv/sync-foundation/${this.#options.journal.binding.bindingId}/${folder}`
      const result = await files.removeRecoveryFolder?.(toAbsoluteVaultPath(this.#options.root, path))
      if (result?.folderRemoved) removed.push(key)
    }
    return removed
  }
}
