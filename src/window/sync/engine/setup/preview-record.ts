import { type SyncRoot, type SyncScope, validateSyncScope } from '#shared/sync/binding/index.ts'
import type { TreeLimits, TreeSnapshot } from '#shared/sync/tree/index.ts'
import {
  type AccountBinding,
  createdVaultId,
  parseVaultCreationRequest,
  type SyncChange,
  type VaultCreationRequest,
} from '../protocol/index.ts'
import { FoundationPreviewError } from './setup-errors.ts'

export const PREVIEW_FORMAT = 'yorv-sync-preview/1'

/** The cloud vault that a folder is to be connected to. */
export type SetupTarget = { kind: 'new'; request: VaultCreationRequest } | { kind: 'existing'; scope: SyncScope }

export function parseSetupTarget(value: SetupTarget): SetupTarget {
  if (value?.kind === 'new') return { kind: 'new', request: parseVaultCreationRequest(value.request) }
  if (value?.kind === 'existing') return { kind: 'existing', scope: validateSyncScope(value.scope) }
  throw new FoundationPreviewError('invalid-target')
}

export const targetScope = (target: SetupTarget): SyncScope =>
  target.kind === 'existing' ? target.scope : { vaultId: createdVaultId(target.request.operationId), epoch: 1 }

type LocalFile = TreeSnapshot['files'][number]

/** Path, size and hash of a deleted file are those of its last content. */
export interface RemoteFileItem {
  itemId: string
  revision: number
  kind: SyncChange['kind']
  path: string
  bytes: number
  sha256: string
  /** 0 for a deleted file. */
  ciphertextBytes: number
}

/** An attachment's link, an inbox capture or the settings. */
export interface RemoteStateItem {
  itemId: string
  revision: number
  kind: SyncChange['kind']
  ciphertextBytes: number
  sha256: string
}

type PreviewClassification = 'identical' | 'collision' | 'local_only' | 'remote_only' | 'remote_deleted'

export interface PreviewEntry {
  path: string
  classification: PreviewClassification
  /** Not a note. */
  attachment: boolean
  local: LocalFile | null
  remote: RemoteFileItem | null
}

/** What must be settled before the folder can be connected. */
export interface PreviewIssue {
  code: 'path_alias' | 'path_kind_collision' | 'remote_path_collision' | 'ambiguous_deleted_path'
  path: string
  /** For an alias: how this device and the cloud vault spell the path. */
  spellings?: { here: string; there: string }
}

/** What connecting a folder would do. The user approves its digest, which depends on the order of the fields. */
export interface ConnectionPreviewRecord {
  format: typeof PREVIEW_FORMAT
  account: AccountBinding
  root: SyncRoot
  target: SetupTarget
  remoteName: string
  settings: {
    /** Missing in the previews of earlier versions. */
    contentPolicy?: string
    excludedPaths: string[]
    scanLimits: TreeLimits
  }
  local: { files: number; bytes: number; digest: string }
  remote: {
    files: number
    deleted: number
    bytes: number
    headRevision: number
    digest: string
    items: RemoteFileItem[]
    /** Left out when there are none. */
    states?: RemoteStateItem[]
  }
  entries: PreviewEntry[]
  counts: Record<PreviewClassification | 'attachments', number>
  transfers: { uploadBytes: number; downloadBytes: number; reviewLocalBytes: number; reviewRemoteBytes: number }
  issues: PreviewIssue[]
  approvable: boolean
  digest: string
}
