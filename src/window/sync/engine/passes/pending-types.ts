/** Shapes whose owners are being built; each import moves to its owner once that stands. */
export interface JournalStatus {
  mode: 'active' | 'paused' | 'rejoin'
  setup: 'prepared' | 'initializing' | 'active' | null
  received: number
  applied: number
  observed: number
  checked: boolean
  localPending: number
  transfersPending: number
  attention: number
  conflicts: number
  blockedReason: string | null
  caughtUp: boolean
}

export interface VaultListEntry {
  id: string
  name: string
  createdAt: number
  engine: 'foundation' | 'legacy'
  epoch: number | null
  headRevision: number | null
  enabled: boolean
  fileCount: number
  sizeBytes: number
}

export type SetupTarget =
  | { kind: 'existing'; scope: { vaultId: string; epoch: number } }
  | { kind: 'new'; request: { operationId: string; name: string } }

export interface ConnectionPreviewRecord {
  target: SetupTarget
  remoteName: string
  local: { files: number; bytes: number; digest: string }
  remote: { files: number; deleted: number; bytes: number }
  counts: {
    identical: number
    local_only: number
    remote_only: number
    collision: number
    remote_deleted: number
    attachments: number
  }
  issues: { code: string; path: string }[]
  approvable: boolean
  digest: string
}

export interface ReviewCase {
  id: string
  itemId: string
  reason: string | null
  path: string | null
}

export interface ReviewVersion {
  id: string
  labels: string[]
  path: string | null
  bytes: number
  deleted: boolean
  plaintext: Uint8Array | null
  previewLoaded: boolean
  previewTruncated: boolean
}

export interface ReviewView {
  caseId: string
  itemId: string
  token: string
  reason: string | null
  path: string | null
  localVersionId: string | null
  remoteRevision: number
  resolving: boolean
  versions: ReviewVersion[]
}

export type ReviewChoice =
  | { kind: 'version'; versionId: string }
  | { kind: 'keep_both'; primaryVersionId: string; copyVersionId: string }
