import type { FileApi } from '#shared/files/index.ts'
import type { RegistryEntry } from '#shared/sync/binding/index.ts'
import { CONTENT_POLICY_ID, SyncTreeScanner } from '#shared/sync/tree/index.ts'
import type { AttachmentCodec, FileCodec, RecordCodec } from '../codecs/index.ts'
import type { StagedEntry, SyncJournal } from '../journal/index.ts'
import { isSameScope, type ServiceDescriptor, type SyncChange, type VaultRemote } from '../protocol/index.ts'
import { isSameJson, jsonDigest } from './json-digest.ts'
import { downloadRemoteSnapshot, PREVIEW_LIMITS } from './remote-snapshot.ts'
import { FoundationSetupError } from './setup-errors.ts'
import { assertPlanBinding } from './setup-plan.ts'

/** What activation needs from an open binding. */
export interface ActivationContext {
  journal: SyncJournal
  allocation: Pick<RegistryEntry, 'binding' | 'root'>
  codec: FileCodec
  attachmentCodec: AttachmentCodec
  recordCodec: RecordCodec
  transport: VaultRemote
  withFiles: <Result>(work: (files: FileApi) => Promise<Result>, isShared: boolean) => Promise<Result>
  assertCurrent: () => Promise<void>
}

function require(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationSetupError(code)
}

/**
 * Starts sync as the user approved it. All files of the cloud vault count as received but not yet applied. The first
 * pass finds all later changes of either side.
 */
export async function activateBinding(open: ActivationContext): Promise<void> {
  const { journal, allocation, transport, withFiles, assertCurrent } = open
  const { binding, root } = allocation
  const setup = await journal.setup()
  require(setup, 'setup-not-approved')
  const { plan } = setup
  assertPlanBinding(plan, binding, root)
  if (setup.state === 'active') return
  const { settings, remote } = plan.preview
  require(settings.contentPolicy === CONTENT_POLICY_ID, 'content-policy-changed')
  require(settings.excludedPaths.length === 0, 'custom-exclusions-not-supported')
  const scanner = new SyncTreeScanner(root.canonicalPath, settings.scanLimits)

  async function readDescriptor(): Promise<ServiceDescriptor> {
    await assertCurrent()
    const descriptor = await transport.endpoint()
    require(descriptor.enabled && isSameScope(descriptor.scope, binding.scope), 'remote-unavailable')
    require(descriptor.headRevision >= remote.headRevision, 'remote-changed')
    return { ...descriptor, headRevision: remote.headRevision }
  }

  const descriptor = await readDescriptor()
  const stage =
    (await journal.staging.existing('setup-remote')) ?? (await journal.staging.begin('setup-remote', plan.digest))
  // A change is identified by its revision and its whole content.
  const entryOf = (change: SyncChange): StagedEntry => ({
    key: String(change.revision),
    source: jsonDigest(change),
    itemId: change.itemId,
  })
  const earlier = await journal.staging.entries(stage)
  const staged = new Set<number>()
  const writer = journal.stageWriter(stage)
  const contents: Parameters<typeof downloadRemoteSnapshot>[0] = {
    ...open,
    descriptor,
    scanner,
    limits: { ...PREVIEW_LIMITS, files: scanner.limits },
    async load(change) {
      const entry = entryOf(change)
      if (!isSameJson(earlier.get(entry.key), entry)) return null
      const capture = await journal.stagedCapture(stage, entry)
      require(capture.kind === 'put', 'setup-capture-mismatch')
      staged.add(change.revision)
      return capture.ciphertext
    },
    async save(change, capture) {
      if (!staged.has(change.revision)) await writer.add(entryOf(change), capture)
    },
  }
  const snapshot = await writer.during(() => downloadRemoteSnapshot(contents))
  const isApproved = isSameJson(snapshot.items, remote.items) && isSameJson(snapshot.states, remote.states ?? [])
  require(isApproved && isSameJson(await readDescriptor(), descriptor), 'remote-changed')

  // Notes of both sides that are gone here would otherwise be deleted everywhere.
  const onBothSides = plan.preview.entries.filter(({ local, remote: other }) => local && other)
  const listed = onBothSides.length > 0 ? await withFiles((files) => scanner.list(files), true) : []
  const present = new Set(listed.map(({ path }) => path))
  require(onBothSides.every(({ path }) => present.has(path)), 'local-changed')
  await assertCurrent()
  await journal.activateSetup(plan.digest, snapshot.changes, stage, snapshot.checkpoint)
}
