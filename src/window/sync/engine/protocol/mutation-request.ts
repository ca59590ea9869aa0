import {
  requireExactFields,
  requireIntegerInRange,
  requireUuidV4,
  type SyncScope,
  validateSyncScope,
} from '#shared/sync/binding/index.ts'
import { requireCanonicalBase64 } from './canonical-base64.ts'
import { parseItemPathClaim, type PathClaim } from './path-claim.ts'
import {
  fieldOf,
  type ItemType,
  MAX_INTEGER,
  type ProtocolLimits,
  refuse,
  requireItemType,
  requireLimits,
  requireProtocol,
  requireSha256Hex,
  SYNC_PROTOCOL_ID,
} from './rules.ts'

/** The content of a put is either uploaded for this request, or stored with an earlier revision of the item. */
type ObjectReference =
  | { kind: 'candidate'; id: string; ciphertextSha256: string; ciphertextBytes: number }
  | { kind: 'revision'; revision: number }

interface PutMutation {
  kind: 'put'
  object: ObjectReference
  metadataCiphertext: string
  pathClaim: PathClaim | null
}

export interface MutationRequest {
  protocol: typeof SYNC_PROTOCOL_ID
  scope: SyncScope
  operationId: string
  itemId: string
  itemType: ItemType
  /** The revision that the change builds on; 0 when the item does not exist yet. */
  expectedRevision: number
  mutation: PutMutation | { kind: 'delete' }
}

function parseObject(value: unknown, expectedRevision: number, limits: ProtocolLimits): ObjectReference {
  const kind = fieldOf(value, 'kind')
  if (kind === 'candidate') {
    const fields = requireExactFields(value, ['kind', 'id', 'ciphertextSha256', 'ciphertextBytes'], 'mutation.object')
    const ciphertextSha256 = requireSha256Hex(fields.ciphertextSha256, 'mutation.object.ciphertextSha256')
    const id = requireUuidV4(fields.id, 'mutation.object.id')
    const ciphertextBytes = requireIntegerInRange(
      fields.ciphertextBytes,
      1,
      limits.maxCiphertextBytes,
      'mutation.object.ciphertextBytes',
    )
    return { kind, id, ciphertextSha256, ciphertextBytes }
  }
  if (kind !== 'revision') return refuse('mutation.object.kind', 'unsupported object reference')
  const { revision } = requireExactFields(value, ['kind', 'revision'], 'mutation.object')
  return { kind, revision: requireIntegerInRange(revision, 1, expectedRevision, 'mutation.object.revision') }
}

function parseMutation(
  value: unknown,
  itemType: ItemType,
  expectedRevision: number,
  limits: ProtocolLimits,
): MutationRequest['mutation'] {
  const kind = fieldOf(value, 'kind')
  if (kind === 'delete') {
    requireExactFields(value, ['kind'], 'mutation')
    if (expectedRevision === 0) refuse('expectedRevision', 'delete requires an existing revision')
    return { kind }
  }
  if (kind !== 'put') return refuse('mutation.kind', 'unsupported mutation')
  const fields = requireExactFields(value, ['kind', 'object', 'metadataCiphertext', 'pathClaim'], 'mutation')
  return {
    kind,
    object: parseObject(fields.object, expectedRevision, limits),
    metadataCiphertext: requireCanonicalBase64(fields.metadataCiphertext, limits.maxMetadataBytes),
    pathClaim: parseItemPathClaim(fields.pathClaim, itemType),
  }
}

const REQUEST_FIELDS = ['protocol', 'scope', 'operationId', 'itemId', 'itemType', 'expectedRevision', 'mutation']

export function parseMutationRequest(value: unknown, limits: ProtocolLimits): MutationRequest {
  requireLimits(limits)
  const fields = requireExactFields(value, REQUEST_FIELDS, 'request')
  requireProtocol(fields.protocol)
  const scope = validateSyncScope(fields.scope)
  const operationId = requireUuidV4(fields.operationId, 'operationId')
  const itemId = requireUuidV4(fields.itemId, 'itemId')
  const itemType = requireItemType(fields.itemType, 'itemType')
  const expectedRevision = requireIntegerInRange(fields.expectedRevision, 0, MAX_INTEGER, 'expectedRevision')
  const mutation = parseMutation(fields.mutation, itemType, expectedRevision, limits)
  return { protocol: SYNC_PROTOCOL_ID, scope, operationId, itemId, itemType, expectedRevision, mutation }
}

/** The text that is sent and whose digest names the request. Equal requests have equal texts. */
export const canonicalRequestText = (value: unknown, limits: ProtocolLimits): string =>
  JSON.stringify(parseMutationRequest(value, limits))

/** What the service says to an announced upload. A receipt means that it has decided the operation already. */
export type Reservation = { receipt: unknown } | { candidateId: string; state: 'reserved' | 'uploaded' }

export function parseReservation(value: unknown, { mutation }: MutationRequest): Reservation {
  if (mutation.kind !== 'put' || mutation.object.kind !== 'candidate') {
    return refuse('reservation', 'candidate request required')
  }
  if (typeof value === 'object' && value !== null && Object.hasOwn(value, 'receipt')) {
    return { receipt: requireExactFields(value, ['receipt'], 'reservation').receipt }
  }
  const fields = requireExactFields(value, ['candidateId', 'state'], 'reservation')
  const candidateId = requireUuidV4(fields.candidateId, 'reservation.candidateId')
  const { state } = fields
  if (candidateId !== mutation.object.id || (state !== 'reserved' && state !== 'uploaded')) {
    return refuse('reservation', 'unexpected candidate or state')
  }
  return { candidateId, state }
}
