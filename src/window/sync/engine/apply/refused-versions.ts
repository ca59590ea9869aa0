import { isLockedFilePath } from '#shared/paths/index.ts'
import type { FileCodec } from '../codecs/index.ts'
import { type ItemState, type RunToken, sameCapture, type SyncJournal } from '../journal/index.ts'
import type { SyncChange } from '../protocol/index.ts'
import { FoundationFileApplyError } from './errors.ts'
import { ItemVersions } from './item-versions.ts'

export interface RefusedVersionsOptions {
  journal: SyncJournal
  codec: FileCodec
  newId: () => string
  /** Captures what the file of the change holds now. Returns its item, or null if this device has none. */
  capture: (run: RunToken, change: SyncChange) => Promise<ItemState | null>
}

function fail(code: string): never {
  throw new FoundationFileApplyError(code)
}

/**
 * Goes on with a file of which the service shows a version that no device has just published. Its numbers and dates prove
 * nothing, but devices seal each version that they publish anew: one that comes a second time is old.
 */
export class RefusedVersions {
  readonly #options: RefusedVersionsOptions
  readonly #versions: ItemVersions

  constructor(options: RefusedVersionsOptions) {
    this.#options = options
    this.#versions = new ItemVersions(options.codec, options.journal.binding.scope, fail)
  }

  /** Returns whether the change was an old version, over which this device keeps its own. */
  async refuseReplay(run: RunToken, change: SyncChange): Promise<boolean> {
    const { journal } = this.#options
    const { itemId, revision, parentRevision } = change
    const replayed = await journal.replayedRevision(run, revision)
    if (replayed === null || (await journal.applyIntent(run, itemId))) return false
    // No device publishes the same version twice in a row, so this one may hide what was published.
    if (replayed === parentRevision && (await this.goOnWithout(run, change))) return true
    const own = this.#versions.open(itemId, (await journal.item(run, itemId))?.current ?? null)
    await journal.keepOver(run, change, own && this.#versions.seal(itemId, own.header.path, own.plaintext))
    return true
  }

  /**
   * Replaces a version that can't be read by a later one, or else by what the user has changed here. Returns false if there
   * is neither.
   */
  async goOnWithout(run: RunToken, change: SyncChange): Promise<boolean> {
    const { journal, codec, newId, capture } = this.#options
    if (await journal.skipDamaged(run, change)) return true
    const { itemId } = change
    const identity = this.#versions.identity(itemId)
    const path = change.kind === 'put' && codec.receivedPath(identity, change.metadataCiphertext)
    // To a program with another key, or an older one, all versions look damaged.
    if (!path || (await journal.applyIntent(run, itemId))) return false
    const item = await capture(run, change)
    const known = item?.base ?? null
    const before = this.#versions.describe(itemId, known)
    if (!item || !known || !before || sameCapture(item.current, known)) return false
    // A note must not become readable again that was protected since.
    if (isLockedFilePath(before.path) !== isLockedFilePath(path)) return false
    const ids = { operationId: newId(), candidateId: newId() }
    await journal.sendOverDamaged(run, change, { known, edited: item.current }, ids)
    return true
  }
}
