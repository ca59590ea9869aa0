import type { FileApi } from '#shared/files/index.ts'
import { isServerOrigin, type SyncRoot } from '#shared/sync/binding/index.ts'
import { CONTENT_POLICY_ID, SyncTreeScanner, type TreeSnapshot } from '#shared/sync/tree/index.ts'
import { type AttachmentCodec, ENVELOPE_OVERHEAD, type FileCodec, type RecordCodec } from '../codecs/index.ts'
import {
  type AccountBinding,
  isIntegerIn,
  isSameScope,
  isSha256Hex,
  type ProtocolLimits,
  type ServiceDescriptor,
  type VaultCatalogue,
  type VaultListEntry,
  type VaultRemote,
} from '../protocol/index.ts'
import { compareTrees } from './compare-trees.ts'
import { deepFreeze, isSameJson, jsonDigest } from './json-digest.ts'
import {
  type ConnectionPreviewRecord,
  parseSetupTarget,
  PREVIEW_FORMAT,
  type SetupTarget,
  targetScope,
} from './preview-record.ts'
import { PREVIEW_LIMITS, type PreviewLimits, readRemoteSnapshot } from './remote-snapshot.ts'
import { FoundationPreviewError } from './setup-errors.ts'

/** The most cloud vaults that an account can have, of both engines together. */
const MAX_CLOUD_VAULTS = 3

export interface ConnectionPreviewOptions {
  account: AccountBinding
  root: SyncRoot
  target: SetupTarget
  excludedPaths?: readonly string[]
  limits?: PreviewLimits
  protocolLimits: ProtocolLimits
  codec: FileCodec
  attachmentCodec: AttachmentCodec
  recordCodec: RecordCodec
  /** Runs work while others can change the files. */
  withFiles: <Result>(work: (files: FileApi) => Promise<Result>) => Promise<Result>
  /** Throws once the preview was closed, or the account or the folder has changed. */
  assertCurrent: () => Promise<void>
  vaults: Pick<VaultCatalogue, 'list'>
  /** Needed for an existing cloud vault. */
  transport?: Pick<VaultRemote, 'endpoint' | 'checkpoint'>
}

function require(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationPreviewError(code)
}

function checkOptions({ account, limits = PREVIEW_LIMITS, target, transport }: ConnectionPreviewOptions): void {
  const { accountId, serverOrigin } = account
  const isAccount = typeof accountId === 'string' && accountId.length >= 1 && accountId.length <= 256
  require(isAccount && isServerOrigin(serverOrigin), 'invalid-account')
  const areLimits =
    isIntegerIn(limits.maxRemoteItems, 1, PREVIEW_LIMITS.maxRemoteItems) &&
    isIntegerIn(limits.maxRemoteMetadataBytes, 1, PREVIEW_LIMITS.maxRemoteMetadataBytes)
  require(areLimits, 'invalid-limits')
  require(target.kind === 'new' || transport, 'transport-required')
}

/** Compares a folder with a cloud vault before they are connected, without changing anything. */
export class ConnectionPreview {
  readonly #options: ConnectionPreviewOptions
  readonly #target: SetupTarget
  readonly #limits: PreviewLimits
  readonly #excludedPaths: string[]
  #running: Promise<ConnectionPreviewRecord> | null = null

  constructor(options: ConnectionPreviewOptions) {
    this.#target = parseSetupTarget(options.target)
    checkOptions(options)
    this.#options = options
    this.#limits = options.limits ?? PREVIEW_LIMITS
    this.#excludedPaths = [...new Set(options.excludedPaths)].sort()
    this.#scannerFor(this.#limits.files.maxFileBytes)
  }

  preview(): Promise<ConnectionPreviewRecord> {
    this.#running ??= this.#inspect().finally(() => {
      this.#running = null
    })
    return this.#running
  }

  /** Compares again, and returns the new preview if it is the same as the one that the user has approved. */
  async revalidate(digest: string): Promise<ConnectionPreviewRecord> {
    require(isSha256Hex(digest), 'invalid-approval')
    const record = await this.preview()
    require(record.digest === digest, 'preview-changed')
    require(record.approvable, 'preview-blocked')
    return record
  }

  #scannerFor(maxFileBytes: number): SyncTreeScanner {
    const limits = { ...this.#limits.files, maxFileBytes }
    try {
      return new SyncTreeScanner(this.#options.root.canonicalPath, limits, this.#excludedPaths)
    } catch (error) {
      const isExclusion = (error as { code?: unknown }).code === 'invalid-exclusion'
      throw isExclusion ? new FoundationPreviewError('invalid-exclusion') : error
    }
  }

  async #current<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.#options.assertCurrent()
    const result = await work()
    await this.#options.assertCurrent()
    return result
  }

  /** Returns the chosen cloud vault from the account's list, or null for a new one. */
  async #select(): Promise<VaultListEntry | null> {
    const { vaults, accountId } = await this.#current(() => this.#options.vaults.list())
    require(accountId === this.#options.account.accountId, 'account-changed')
    const scope = targetScope(this.#target)
    const listed = vaults.find(({ id }) => id === scope.vaultId)
    if (this.#target.kind === 'new') {
      const { name } = this.#target.request
      require(!listed, 'creation-already-exists')
      require(!vaults.some((vault) => vault.name === name), 'vault-name-exists')
      require(vaults.length < MAX_CLOUD_VAULTS, 'vault-limit')
      return null
    }
    require(listed, 'remote-not-found')
    require(listed.engine === 'foundation', 'legacy-migration-required')
    require(listed.epoch === scope.epoch && listed.enabled, 'remote-unavailable')
    return listed
  }

  async #endpoint(): Promise<ServiceDescriptor> {
    const { transport } = this.#options
    require(this.#target.kind === 'existing' && transport, 'existing-target-required')
    const descriptor = await this.#current(() => transport.endpoint())
    require(isSameScope(descriptor.scope, this.#target.scope) && descriptor.enabled, 'remote-unavailable')
    return descriptor
  }

  async #remoteItems(scanner: SyncTreeScanner, descriptor: ServiceDescriptor | null) {
    const { transport } = this.#options
    if (!descriptor || !transport) return { items: [], states: [] }
    return readRemoteSnapshot({ ...this.#options, transport, descriptor, scanner, limits: this.#limits })
  }

  /**
   * Compares both sides. The user may go on writing. The cloud vault is read at one revision, since other devices may go
   * on sending.
   */
  async #inspect(): Promise<ConnectionPreviewRecord> {
    const listed = await this.#select()
    const descriptor = listed && (await this.#endpoint())
    const { maxCiphertextBytes } = descriptor?.limits ?? this.#options.protocolLimits
    const maxFileBytes = maxCiphertextBytes - ENVELOPE_OVERHEAD
    require(maxFileBytes >= 1, 'unsupported-file-limit')
    const scanner = this.#scannerFor(Math.min(maxFileBytes, this.#limits.files.maxFileBytes))
    const local = await this.#current(() => this.#options.withFiles((files) => scanner.snapshot(files)))
    const { items, states } = await this.#remoteItems(scanner, descriptor)
    if (listed && listed.headRevision === descriptor?.headRevision) {
      const files = items.filter(({ kind }) => kind === 'put')
      const sizeBytes = [...files, ...states].reduce((sum, { ciphertextBytes }) => sum + ciphertextBytes, 0)
      const isSummary = files.length === listed.fileCount && sizeBytes === listed.sizeBytes
      require(isSummary, 'remote-summary-mismatch')
    }
    const isUnchanged =
      !descriptor || isSameJson({ ...(await this.#endpoint()), headRevision: descriptor.headRevision }, descriptor)
    require(isUnchanged && (await this.#select())?.name === listed?.name, 'remote-changed')

    const remoteItems = items.filter(({ path }) => !scanner.isExcluded(path))
    return this.#buildRecord(scanner, local, {
      remoteName: listed?.name ?? (this.#target as SetupTarget & { kind: 'new' }).request.name,
      headRevision: descriptor?.headRevision ?? 0,
      items: remoteItems,
      states,
    })
  }

  #buildRecord(
    { limits: { maxEntries, maxFileBytes, maxTotalBytes, maxDepth } }: SyncTreeScanner,
    local: TreeSnapshot,
    {
      remoteName,
      headRevision,
      items,
      states,
    }: Pick<ConnectionPreviewRecord, 'remoteName'> &
      Required<Pick<ConnectionPreviewRecord['remote'], 'headRevision' | 'items' | 'states'>>,
  ): ConnectionPreviewRecord {
    const { account, root } = this.#options
    const { entries, counts, transfers, issues } = compareTrees(local, items, { maxEntries, maxTotalBytes })
    const files = items.filter(({ kind }) => kind === 'put')
    const stateBytes = states.reduce((sum, { ciphertextBytes }) => sum + ciphertextBytes, 0)
    const record: Omit<ConnectionPreviewRecord, 'digest'> = {
      format: PREVIEW_FORMAT,
      account: { accountId: account.accountId, serverOrigin: account.serverOrigin },
      root: { canonicalPath: root.canonicalPath, identity: root.identity },
      target: this.#target,
      remoteName,
      settings: {
        contentPolicy: CONTENT_POLICY_ID,
        excludedPaths: this.#excludedPaths,
        scanLimits: { maxEntries, maxFileBytes, maxTotalBytes, maxDepth },
      },
      local: { files: local.files.length, bytes: local.bytes, digest: local.digest },
      remote: {
        files: files.length,
        deleted: items.length - files.length,
        bytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
        headRevision,
        digest: jsonDigest(states.length > 0 ? { files: items, states } : items),
        items,
        ...(states.length > 0 && { states }),
      },
      entries,
      counts,
      transfers: { ...transfers, downloadBytes: transfers.downloadBytes + stateBytes },
      issues,
      approvable: issues.length === 0,
    }
    return deepFreeze({ ...record, digest: jsonDigest(record) })
  }
}
