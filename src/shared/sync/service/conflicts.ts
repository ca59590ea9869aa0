/** Two versions of a file that could not be merged: one kept its name, the other lies beside it as a copy. */
export interface ConflictRecord {
  id: string
  localVaultPath: string
  remoteVaultId: string
  originalPath: string
  conflictCopyPath: string
  /** Whose version is at the original path; the copy holds the other one. */
  originalKept: 'local' | 'remote'
  fileKind: 'text' | 'binary'
  status: 'unresolved' | 'resolved'
  /** "external" when the copy was removed by hand. */
  resolution: ConflictChoice | 'external' | null
  createdAt: number
  resolvedAt: number | null
  /** Null while the user has yet to look at it. */
  reviewedAt: number | null
}

/** "mine" is the version of this device, "theirs" that of the cloud. */
export type ConflictChoice = 'mine' | 'theirs' | 'both'

/** The hashes of both files as they were shown. A choice is carried out only if they are still the same. */
export interface ConflictVersions {
  originalHash: string
  copyHash: string
}

export interface ConflictDetail {
  record: ConflictRecord
  versions: ConflictVersions
  /** Both contents are null for files that contain no text. */
  mineContent: string | null
  theirsContent: string | null
  /** Why an earlier choice was not carried out. */
  recoveryReason: string | null
}
