import type { FileApi } from '#shared/files/index.ts'
import {
  FoundationAccountError,
  sameSyncRoot,
  validateSyncRoot,
  type RegistryEntry,
  type SyncBinding,
} from '#shared/sync/binding/index.ts'
import { FileLease } from '../apply/index.ts'
import { VaultCatalogue, VaultRemote } from '../protocol/index.ts'
import { INSPECTION_HOLDS_MS } from '../registry/index.ts'
import {
  ConnectionPreview,
  createSetupPlan,
  FoundationSetupError,
  isSameJson,
  parseSetupTarget,
  PREVIEW_LIMITS,
  reviseSetupPlan,
  SetupPreparation,
  targetScope,
  type ConnectionPreviewRecord,
  type SetupTarget,
} from '../setup/index.ts'
import { createCodecs } from './item-codecs.ts'
import type { RuntimeScope } from './runtime-scope.ts'

const COMPARISON_HOLDS_MS = 1000

/** An earlier approval, which may be replaced. */
export interface ReplacedSetup {
  bindingId: string
  /** The digest of the prepared plan, or null if its preparation was interrupted. */
  digest: string | null
  preview: ConnectionPreviewRecord
}

export type ConnectionPreviewHandle = Awaited<ReturnType<typeof openConnectionPreview>>

/**
 * Shows what connecting the folder would do, and lets the user approve it. Closes itself when the account or the folder
 * changes.
 */
export async function openConnectionPreview(
  scope: RuntimeScope,
  folder: string,
  givenTarget: SetupTarget,
  replaced?: ReplacedSetup,
) {
  const { platform } = scope
  const { limits, newId } = platform
  const context = scope.begin()
  const target = parseSetupTarget(givenTarget)
  const inspect = async () => validateSyncRoot(await platform.inspectRoot(folder))
  const root = await scope.during(context, inspect())
  const requests = new AbortController()
  const codecs = createCodecs(scope, context)
  let closing: Promise<void> | null = null
  let inspectedAt = -Infinity
  let compared: { record: ConnectionPreviewRecord; at: number } | null = null
  let approval: { digest: string; entry: Promise<RegistryEntry> } | null = null

  const assertOpen = () => {
    if (closing) throw new FoundationAccountError('preview-closed')
    scope.assertCurrent(context)
  }

  async function assertCurrent(): Promise<void> {
    try {
      assertOpen()
      const now = performance.now()
      if (now - inspectedAt < INSPECTION_HOLDS_MS) return
      const isSameFolder = sameSyncRoot(await inspect(), root)
      inspectedAt = now
      assertOpen()
      if (!isSameFolder) throw new FoundationAccountError('preview-root-changed')
    } catch (error) {
      close().catch(() => {})
      throw error
    }
  }

  const fileLease = new FileLease({
    open: () => platform.openFiles(root),
    current: assertCurrent,
    workCurrent: assertOpen,
  })
  const withFiles = <Result>(work: (files: FileApi) => Promise<Result>) => fileLease.run(work, true)
  const requestOptions = scope.requestOptions(context, requests.signal)
  const { accountId, serverOrigin } = context.account
  const account = { accountId, serverOrigin }
  const preview = new ConnectionPreview({
    account,
    root,
    target,
    excludedPaths: replaced?.preview.settings.excludedPaths,
    limits: replaced && { ...PREVIEW_LIMITS, files: replaced.preview.settings.scanLimits },
    protocolLimits: limits,
    ...codecs,
    withFiles,
    assertCurrent,
    vaults: new VaultCatalogue(account, requestOptions),
    transport:
      target.kind === 'existing'
        ? new VaultRemote({ ...account, scope: target.scope }, limits, requestOptions)
        : undefined,
  })

  /** Returns the folder's binding to this cloud vault, which an interrupted approval may have created. */
  async function findBinding(approved: ConnectionPreviewRecord): Promise<SyncBinding> {
    const cloudScope = targetScope(approved.target)
    const registry = await scope.registry(context)
    const entry = (await registry.catalogue.list()).find(
      ({ binding, root: bound }) =>
        binding.accountId === accountId &&
        binding.serverOrigin === serverOrigin &&
        isSameJson(binding.scope, cloudScope) &&
        sameSyncRoot(bound, root),
    )
    await assertCurrent()
    return entry?.binding ?? { bindingId: newId(), ...account, rootId: newId(), scope: cloudScope }
  }

  async function compare(): Promise<ConnectionPreviewRecord> {
    const record = await preview.preview()
    compared = { record, at: performance.now() }
    return record
  }

  /** Uses a comparison made a moment ago without repeating it, since the preparation notices every change. */
  async function approvedRecord(digest: string): Promise<ConnectionPreviewRecord> {
    const isFresh = compared && performance.now() - compared.at < COMPARISON_HOLDS_MS
    const isApproved = isFresh && compared!.record.digest === digest && compared!.record.approvable
    return isApproved ? compared!.record : preview.revalidate(digest)
  }

  async function approve(digest: string): Promise<RegistryEntry> {
    const approved = await approvedRecord(digest)
    const binding = await findBinding(approved)
    if (replaced && binding.bindingId !== replaced.bindingId) throw new FoundationSetupError('setup-approval-changed')
    const registry = await scope.registry(context)
    const entry = await registry.prepare(binding, folder, root)
    await assertCurrent()
    const handle = await registry.openJournal(binding.bindingId)
    try {
      const { journal } = handle
      const preparation = new SetupPreparation({
        journal,
        codec: codecs.codec,
        withFiles,
        assertCurrent: async () => {
          await assertCurrent()
          await handle.assertCurrent()
        },
      })
      const stored = await journal.setup()
      await assertCurrent()
      if (stored?.plan.preview.digest === digest) return entry
      if (stored && (stored.state !== 'prepared' || replaced?.digest !== stored.plan.digest)) {
        throw new FoundationSetupError('setup-already-approved')
      }
      if (!stored && replaced?.digest) throw new FoundationSetupError('setup-approval-changed')
      const staged = await journal.stagedSetupPlan()
      const isStaged = staged?.preview.digest === digest
      const create = () =>
        stored ? reviseSetupPlan(stored.plan, approved, newId) : createSetupPlan(approved, binding, newId)
      await preparation.prepare(isStaged ? staged : create(), stored?.plan.digest)
      await assertCurrent()
      return entry
    } finally {
      await handle.close()
    }
  }

  async function finishClosing(): Promise<void> {
    requests.abort()
    codecs.dispose()
    try {
      await fileLease.close()
    } catch (error) {
      scope.markUnusable()
      throw error
    }
    scope.remove(handle)
  }

  function close(): Promise<void> {
    closing ??= finishClosing()
    return closing
  }

  const handle = {
    /** The preview that the user approved earlier. */
    approved: replaced?.preview ?? null,
    preview: compare,
    /** Approves the preview with this digest. After that, another one can be approved only if this fails. */
    async prepare(digest: string): Promise<RegistryEntry> {
      await assertCurrent()
      if (approval && approval.digest !== digest) throw new FoundationSetupError('approval-changed')
      if (!approval) {
        const started = { digest, entry: approve(digest) }
        approval = started
        started.entry.catch(() => {
          if (approval === started) approval = null
        })
      }
      return approval.entry
    },
    close,
  }
  scope.add(handle)
  return handle
}
