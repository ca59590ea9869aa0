import type { ItemType, RejectionReason } from '../protocol/index.ts'

export interface ControlRow {
  schema_version: number
  binding_json: string
  run_generation: number
  mode: 'active' | 'paused' | 'rejoin'
  setup_state: 'prepared' | 'initializing' | 'active' | null
  setup_digest: string | null
  /** Every revision up to it was received, or skipped by a checkpoint. */
  received_cursor: number
  applied_cursor: number
  /** The highest revision of the cloud vault that the journal has heard of. */
  observed_head: number
  has_checked: 0 | 1
}

export interface ItemRow {
  item_id: string
  item_type: ItemType
  generation: number
  /** The revision that the local state builds on; 0 when the cloud vault does not have the item. */
  base_revision: number
  /** The generation of this device's own version that became the base. */
  base_generation: number | null
  /** The received revision that became the base. */
  base_remote_revision: number | null
  attention: RejectionReason | null
  superseded_by: string | null
  last_remote_metadata: string | null
}

export interface VersionRow {
  item_id: string
  generation: number
  kind: 'put' | 'delete'
  fingerprint: string
  metadata_ciphertext: string | null
  /** Empty once the version was compacted. */
  ciphertext_base64: string | null
  ciphertext_sha256: string | null
  ciphertext_bytes: number | null
  path_claim_json: string
}

export interface OperationRow {
  operation_id: string
  item_id: string
  generation: number
  request_json: string
  request_digest: string
  state: 'pending' | 'accepted' | 'rejected'
  receipt_json: string | null
}

export interface InboxRow {
  revision: number
  item_id: string
  operation_id: string
  change_json: string
  initial_head: 0 | 1
  applied: 0 | 1
}

export interface IncomingRow {
  revision: number
  item_id: string
  kind: 'put' | 'delete'
  fingerprint: string
  capture_json: string
}

export interface ApplyIntentRow {
  id: string
  revision: number
  item_id: string
  expected_generation: number
  expected_base_revision: number
  before_json: string | null
  target_before_json: string | null
  merged_json: string | null
  source_path: string | null
  target_path: string | null
  state: 'prepared' | 'committed' | 'review' | 'superseded'
  reason: string | null
}

export interface ApplyObservationRow {
  intent_id: string
  location: 'source' | 'target' | 'quarantine' | 'stage'
  fingerprint: string
  capture_json: string
}

export interface ResolutionRow {
  id: string
  case_id: string
  plan_json: string
  state: 'prepared' | 'committed' | 'review'
  reason: string | null
}
