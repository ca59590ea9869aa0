import type { FileApi } from '#shared/files/index.ts'
import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { RunToken, SyncJournal } from '../journal/index.ts'

const DAY = 24 * 60 * 60_000

const RETENTION_POLICY = {
  bodyMs: 30 * DAY,
  recoveryFolderMs: 7 * DAY,
  intervalMs: DAY,
  pageSize: 64,
  maxPages: 20,
} as const

const RESOLUTION = 'resolution:'

export interface RetentionSweeperOptions {
  journal: SyncJournal
  root: string
  withFiles<Result>(work: (files: FileApi) => Promise<Result>): Promise<Result>
}

export interface SweepResult {
  ran: boolean
  compacted: number
  foldersRemoved: number
  more: boolean
}

/** Once a day removes old versions from the journal, and from the vault the folders that hold what sync displaced. */
export class RetentionSweeper {
  readonly #options: RetentionSweeperOptions

  constructor(options: RetentionSweeperOptions) {
    this.#options = options
  }

  async sweep(run: RunToken, now: number): Promise<SweepResult> {
    const { journal } = this.#options
    const { bodyMs, recoveryFolderMs, intervalMs, pageSize, maxPages } = RETENTION_POLICY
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
    const due = await journal.dueRecoveryArtifacts(run, now - recoveryFolderMs, pageSize)
    const removed = due.length > 0 ? await this.#options.withFiles((files) => this.#removeFolders(files, due)) : []
    if (removed.length > 0) await journal.recoveryArtifactsRemoved(run, removed, now)
    return { ran, compacted, foldersRemoved: removed.length, more }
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
