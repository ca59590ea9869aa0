import { SYNC_TREE_LIMITS, type SyncTreeScanner, type TreeLimits } from '#shared/sync/tree/index.ts'
import { LONGEST_SYNC_TEXT, MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { AttachmentCodec, FileCodec, ItemIdentity, PutCapture, RecordCodec } from '../codecs/index.ts'
import { ENVELOPE_OVERHEAD } from '../codecs/index.ts'
import { inParallel } from '../in-parallel.ts'
import {
  CHECKPOINT_PAGE_LIMIT,
  type CheckpointItem,
  parseCheckpointPage,
  type PutChange,
  type ServiceDescriptor,
  type SyncChange,
  type VaultRemote,
} from '../protocol/index.ts'
import type { RemoteFileItem, RemoteStateItem } from './preview-record.ts'
import { FoundationRemoteSnapshotError } from './setup-errors.ts'

export interface PreviewLimits {
  files: TreeLimits
  maxRemoteItems: number
  maxRemoteMetadataBytes: number
}

export const PREVIEW_LIMITS: Readonly<PreviewLimits> = {
  files: SYNC_TREE_LIMITS,
  maxRemoteItems: MOST_SYNC_ITEMS,
  maxRemoteMetadataBytes: LONGEST_SYNC_TEXT,
}

export interface RemoteSnapshotResult {
  /** The latest change of each item and the last one with a content, by revision. */
  changes: SyncChange[]
  checkpoint: CheckpointItem[]
  states: RemoteStateItem[]
  items: RemoteFileItem[]
}

interface RemoteSnapshotOptions {
  descriptor: ServiceDescriptor
  scanner: SyncTreeScanner
  codec: FileCodec
  attachmentCodec: AttachmentCodec
  recordCodec: RecordCodec
  limits: PreviewLimits
  assertCurrent: () => Promise<void>
}

interface Contents {
  transport: Pick<VaultRemote, 'checkpoint' | 'download'>
  /** Returns the content that an earlier attempt has downloaded, if there is one. */
  load: (change: PutChange) => Promise<Uint8Array | null>
  save: (change: PutChange, capture: PutCapture) => Promise<void>
}

function require(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationRemoteSnapshotError(code)
}

export const byCodeUnits = (a: string, b: string): number => (a < b ? -1 : Number(a > b))

async function readCheckpoint(
  { descriptor, limits, assertCurrent }: RemoteSnapshotOptions,
  transport: Pick<VaultRemote, 'checkpoint'>,
): Promise<CheckpointItem[]> {
  const { scope, headRevision } = descriptor
  const items: CheckpointItem[] = []
  let afterItemId = ''
  let total: number | null = null
  for (;;) {
    await assertCurrent()
    const answer = await transport.checkpoint(headRevision, afterItemId, CHECKPOINT_PAGE_LIMIT)
    await assertCurrent()
    const expected = { scope, headRevision, afterItemId, limit: CHECKPOINT_PAGE_LIMIT }
    const page = parseCheckpointPage(answer, expected, descriptor.limits)
    require(total === null || total === page.totalItems, 'remote-changed')
    total = page.totalItems
    require(total <= Math.min(limits.maxRemoteItems, limits.files.maxEntries), 'remote-entry-limit')
    items.push(...page.items)
    if (!page.hasMore) break
    afterItemId = page.throughItemId
  }
  require(items.length === total, 'remote-checkpoint-incomplete')
  return items
}

function collectChanges(checkpoint: readonly CheckpointItem[], maxMetadataBytes: number): SyncChange[] {
  const changes = checkpoint.flatMap(({ head, lastPut }): SyncChange[] => (lastPut ? [head, lastPut] : [head]))
  const revisions = new Set(changes.map(({ revision }) => revision))
  const operations = new Set(changes.map(({ operationId }) => operationId))
  const isDistinct = revisions.size === changes.length && operations.size === changes.length
  require(isDistinct, 'remote-checkpoint-incomplete')
  const metadataBytes = changes.reduce(
    (sum, change) => sum + (change.kind === 'put' ? change.metadataCiphertext.length : 0),
    0,
  )
  require(metadataBytes <= maxMetadataBytes, 'remote-metadata-limit')
  return changes.sort((a, b) => a.revision - b.revision)
}

/** Describes all items by their metadata, and lists the contents that are needed to apply them. */
function describeItems(checkpoint: readonly CheckpointItem[], options: RemoteSnapshotOptions) {
  const { descriptor, scanner, codec, attachmentCodec, recordCodec, limits } = options
  const { scope } = descriptor
  const items: RemoteFileItem[] = []
  const states: RemoteStateItem[] = []
  const wanted: PutChange[] = []
  let totalBytes = 0

  const want = (head: PutChange, bytes: number) => {
    totalBytes += bytes
    require(totalBytes <= limits.files.maxTotalBytes, 'remote-size-limit')
    wanted.push(head)
  }

  for (const { head, lastPut } of checkpoint) {
    const put = head.kind === 'put' ? head : lastPut
    require(put, 'remote-history-incomplete')
    const { itemId, revision, kind } = head
    const identity: ItemIdentity = { scope, itemId }
    const { metadataCiphertext } = put
    const ciphertextBytes = head.kind === 'put' ? head.ciphertextBytes : 0
    const requireLength = (plaintextBytes: number) =>
      require(put.ciphertextBytes === plaintextBytes + ENVELOPE_OVERHEAD, 'remote-content-length-mismatch')

    if (head.itemType === 'state') {
      const stateCodec = recordCodec.recognizes(metadataCiphertext) ? recordCodec : attachmentCodec
      const header = stateCodec.describe(identity, metadataCiphertext)
      require(put.pathClaim === null, 'invalid-state-path-claim')
      requireLength(header.plaintextBytes)
      if (head.kind === 'put') want(head, header.plaintextBytes)
      states.push({ itemId, revision, kind, ciphertextBytes, sha256: header.plaintextSha256 })
      continue
    }

    const { path, plaintextBytes: bytes, plaintextSha256: sha256 } = codec.describe(identity, metadataCiphertext)
    codec.assertPathClaim(scope, path, put.pathClaim)
    requireLength(bytes)
    if (head.kind === 'put' && !scanner.isExcluded(path)) {
      require(path.split('/').length - 1 <= scanner.limits.maxDepth, 'remote-depth-limit')
      require(bytes <= scanner.limits.maxFileBytes, 'remote-size-limit')
      want(head, bytes)
    }
    items.push({ itemId, revision, kind, path, bytes, sha256, ciphertextBytes })
  }

  states.sort((a, b) => byCodeUnits(a.itemId, b.itemId))
  items.sort((a, b) => byCodeUnits(a.path, b.path) || byCodeUnits(a.itemId, b.itemId))
  return { items, states, wanted }
}

function openContent(
  change: PutChange,
  ciphertext: Uint8Array,
  fileIds: ReadonlySet<string>,
  options: RemoteSnapshotOptions,
) {
  const { descriptor, codec, attachmentCodec, recordCodec } = options
  const identity: ItemIdentity = { scope: descriptor.scope, itemId: change.itemId }
  if (change.itemType === 'file') return codec.openSnapshot(identity, change, ciphertext).capture
  if (recordCodec.recognizes(change.metadataCiphertext)) return recordCodec.open(identity, change, ciphertext).capture
  const { state, capture } = attachmentCodec.open(identity, change, ciphertext)
  require(fileIds.has(state.noteItemId) && fileIds.has(state.fileItemId), 'invalid-state-reference')
  return capture
}

function fetchContents(
  wanted: readonly PutChange[],
  fileIds: ReadonlySet<string>,
  options: RemoteSnapshotOptions,
  { transport, load, save }: Contents,
): Promise<void> {
  const { assertCurrent } = options
  return inParallel(wanted, async (change) => {
    await assertCurrent()
    const ciphertext = (await load(change)) ?? (await transport.download(change))
    await assertCurrent()
    await save(change, openContent(change, ciphertext, fileIds, options))
  })
}

/** Reads the state of the cloud vault at the descriptor's latest revision, without any contents. */
export async function readRemoteSnapshot(
  options: RemoteSnapshotOptions & { transport: Pick<VaultRemote, 'checkpoint'> },
): Promise<RemoteSnapshotResult> {
  const checkpoint = await readCheckpoint(options, options.transport)
  const changes = collectChanges(checkpoint, options.limits.maxRemoteMetadataBytes)
  const { items, states } = describeItems(checkpoint, options)
  return { changes, checkpoint, states, items }
}

/** Does the same, and also decrypts and stores every content. */
export async function downloadRemoteSnapshot(options: RemoteSnapshotOptions & Contents): Promise<RemoteSnapshotResult> {
  const checkpoint = await readCheckpoint(options, options.transport)
  const changes = collectChanges(checkpoint, options.limits.maxRemoteMetadataBytes)
  const { items, states, wanted } = describeItems(checkpoint, options)
  await fetchContents(wanted, new Set(items.map(({ itemId }) => itemId)), options, options)
  return { changes, checkpoint, states, items }
}
