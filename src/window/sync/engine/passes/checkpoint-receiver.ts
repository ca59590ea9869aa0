import { LONGEST_SYNC_TEXT, MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { RunToken, SyncJournal } from '../journal/index.ts'
import {
  CHECKPOINT_PAGE_LIMIT,
  FoundationHttpError,
  isSameScope,
  type CheckpointItem,
  type VaultRemote,
} from '../protocol/index.ts'

export interface CheckpointReceiverOptions {
  journal: SyncJournal
  transport: VaultRemote
  assertCurrent: () => Promise<unknown>
}

const metadataLength = ({ head, lastPut }: CheckpointItem) =>
  (head.kind === 'put' ? head.metadataCiphertext.length : 0) + (lastPut?.metadataCiphertext.length ?? 0)

/** Catches up when the service no longer has the changes since the last ones received. */
export class CheckpointReceiver {
  readonly #options: CheckpointReceiverOptions

  constructor(options: CheckpointReceiverOptions) {
    this.#options = options
  }

  async receive(run: RunToken): Promise<void> {
    const { journal, transport } = this.#options
    await this.#fence(run)
    const { received } = await journal.status()
    const { accountId, scope, enabled, headRevision } = await transport.endpoint()
    await this.#fence(run)
    const { binding } = journal
    if (accountId !== binding.accountId || !isSameScope(scope, binding.scope) || !enabled) {
      throw new FoundationHttpError('binding_changed')
    }
    const items = await this.#walk(run, headRevision)
    await this.#fence(run)
    await journal.receiveCheckpoint(run, received, headRevision, items)
  }

  async #walk(run: RunToken, headRevision: number): Promise<CheckpointItem[]> {
    const items: CheckpointItem[] = []
    let total: number | null = null
    let length = 0
    let after = ''
    for (let hasMore = true; hasMore;) {
      await this.#fence(run)
      const page = await this.#options.transport.checkpoint(headRevision, after, CHECKPOINT_PAGE_LIMIT)
      await this.#fence(run)
      total ??= page.totalItems
      if (page.totalItems !== total) throw new FoundationHttpError('checkpoint_changed')
      if (total > MOST_SYNC_ITEMS) throw new FoundationHttpError('checkpoint_item_limit')
      for (const item of page.items) {
        length += metadataLength(item)
        items.push(item)
      }
      if (length > LONGEST_SYNC_TEXT) throw new FoundationHttpError('checkpoint_metadata_limit')
      ;({ hasMore, throughItemId: after } = page)
    }
    if (items.length !== total) throw new FoundationHttpError('checkpoint_incomplete')
    return items
  }

  async #fence(run: RunToken): Promise<void> {
    await this.#options.assertCurrent()
    await this.#options.journal.assertRun(run)
  }
}
