import type { SyncScope } from '#shared/sync/binding/index.ts'
import type { PathClaim } from '../protocol/path-claim.ts'

export interface ItemIdentity {
  scope: SyncScope
  itemId: string
}

/** A version with content, sealed for this device's journal and for the service alike. */
export interface PutCapture {
  kind: 'put'
  /** Equal for equal versions, whose ciphertexts differ. Never leaves the device. */
  fingerprint: string
  /** The sealed header, in Base64. */
  metadataCiphertext: string
  ciphertext: Uint8Array
  /** Null for attachments and records, which have no path. */
  pathClaim: PathClaim | null
}

/** A version of a synced item. */
export type ItemCapture = PutCapture | { kind: 'delete' }

/** What a change or a stored capture says about its content. */
export interface ChangeReference {
  metadataCiphertext: string
  pathClaim: PathClaim | null
  ciphertextSha256: string
  ciphertextBytes: number
}
