import { requireUuidV4, type SyncScope, validateSyncScope } from '#shared/sync/binding/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { CHECKPOINT_PAGE_LIMIT, type CheckpointPage, parseCheckpointPage } from './checkpoint.ts'
import { FoundationHttpError } from './http-error.ts'
import { INTEGRITY_PAGE_LIMIT, type IntegrityIssue, type IntegrityPage, parseIntegrityPage } from './integrity.ts'
import { type MutationRequest, parseMutationRequest } from './mutation-request.ts'
import { hasExactFields, isIntegerIn, isSameScope, isSha256Hex, type ProtocolLimits } from './rules.ts'
import { parseServiceDescriptor, parseServiceLimits, type ServiceDescriptor } from './service-descriptor.ts'
import {
  type AccountBinding,
  JSON_BODY_LIMIT,
  PAGE_BODY_LIMIT,
  type RequestOptions,
  SyncRequests,
} from './sync-requests.ts'

/** Contents up to this size share even a slow connection. Larger ones are transferred one after the other. */
export const SHARING_BYTES = 50_000

const JSON_TYPE = { 'content-type': 'application/json' }
const BYTES_TYPE = { 'content-type': 'application/octet-stream' }

/** Identifies the stored content of one revision. */
export interface ObjectRevision {
  itemId: string
  revision: number
  ciphertextBytes: number
  ciphertextSha256: string
}

export interface VaultRemoteBinding extends AccountBinding {
  scope: SyncScope
}

function require(condition: boolean, code: string): asserts condition {
  if (!condition) throw new FoundationHttpError(code)
}

function requireState(answer: unknown, states: readonly string[]): void {
  const isKnown = hasExactFields(answer, ['state']) && states.some((state) => state === answer.state)
  require(isKnown, 'invalid_response')
}

function requireContent(bytes: Uint8Array, expected: { ciphertextBytes: number; ciphertextSha256: string }): void {
  const isSame = bytes.length === expected.ciphertextBytes && sha256Hex(bytes) === expected.ciphertextSha256
  require(isSame, 'ciphertext_mismatch')
}

/** The requests of the sync protocol for one cloud vault. */
export class VaultRemote {
  readonly #accountId: string
  readonly #scope: SyncScope
  readonly #limits: ProtocolLimits
  readonly #requests: SyncRequests
  readonly #inTurn = createSerialQueue()

  constructor(binding: VaultRemoteBinding, limits: ProtocolLimits, options: RequestOptions) {
    this.#accountId = binding.accountId
    this.#scope = validateSyncScope(binding.scope)
    this.#limits = parseServiceLimits(limits)
    this.#requests = new SyncRequests(binding, options, this.#scope.vaultId)
  }

  /** Returns the scope of a response, and throws if it is not the scope of this binding. */
  scope(value: unknown): SyncScope {
    const scope = validateSyncScope(value)
    require(isSameScope(scope, this.#scope), 'binding_changed')
    return scope
  }

  async endpoint(): Promise<ServiceDescriptor> {
    return parseServiceDescriptor(await this.#get('', JSON_BODY_LIMIT), this.#accountId, this.#scope.vaultId)
  }

  /** Returns an operation's receipt, which is not validated yet, or null if the service has not decided. */
  async receipt(scope: SyncScope, operationId: string, requestDigest: string): Promise<unknown> {
    this.scope(scope)
    requireUuidV4(operationId, 'id')
    require(isSha256Hex(requestDigest), 'invalid_request')
    const path = `/operations/${operationId}?epoch=${this.#scope.epoch}&digest=${requestDigest}`
    return this.#get(path, JSON_BODY_LIMIT)
  }

  /** Announces an upload. Validate the response with `parseReservation`. */
  reserve(request: MutationRequest): Promise<unknown> {
    return this.#post('/reservations', request)
  }

  /** Publishes a version, and returns a receipt that is not validated yet. */
  publish(request: MutationRequest): Promise<unknown> {
    return this.#post('/publications', request)
  }

  async upload(request: MutationRequest, ciphertext: Uint8Array): Promise<void> {
    const validated = this.#ownRequest(request)
    const { mutation } = validated
    require(mutation.kind === 'put' && mutation.object.kind === 'candidate', 'candidate_required')
    const bytes = new Uint8Array(ciphertext)
    requireContent(bytes, mutation.object)
    const exchange = {
      path: `/candidates/${mutation.object.id}?epoch=${this.#scope.epoch}`,
      maxBytes: JSON_BODY_LIMIT,
      method: 'PUT',
      headers: {
        ...BYTES_TYPE,
        'x-yorv-operation-id': validated.operationId,
        'x-yorv-request-digest': sha256Hex(JSON.stringify(validated)),
      },
      body: bytes,
      contentBytes: bytes.length,
    }
    const answer = await this.#carry(bytes.length, () => this.#requests.json(exchange))
    requireState(answer, ['uploaded', 'published'])
  }

  /** Returns a page of changes. Validate it with `parseChangesPage`. */
  async changes(scope: SyncScope, cursor: number, limit: number): Promise<unknown> {
    this.scope(scope)
    require(isIntegerIn(cursor, 0) && isIntegerIn(limit, 1, 100), 'invalid_request')
    return this.#get(`/changes?epoch=${this.#scope.epoch}&cursor=${cursor}&limit=${limit}`, PAGE_BODY_LIMIT)
  }

  async checkpoint(headRevision: number, afterItemId: string, limit: number): Promise<CheckpointPage> {
    require(isIntegerIn(headRevision, 0) && isIntegerIn(limit, 1, CHECKPOINT_PAGE_LIMIT), 'invalid_request')
    if (afterItemId !== '') requireUuidV4(afterItemId, 'id')
    const position = `headRevision=${headRevision}&afterItemId=${encodeURIComponent(afterItemId)}&limit=${limit}`
    const page = await this.#get(`/checkpoint?epoch=${this.#scope.epoch}&${position}`, PAGE_BODY_LIMIT)
    return parseCheckpointPage(page, { scope: this.#scope, headRevision, afterItemId, limit }, this.#limits)
  }

  async integrity(afterRevision: number, limit: number): Promise<IntegrityPage> {
    require(isIntegerIn(afterRevision, 0) && isIntegerIn(limit, 1, INTEGRITY_PAGE_LIMIT), 'invalid_request')
    const path = `/integrity?epoch=${this.#scope.epoch}&afterRevision=${afterRevision}&limit=${limit}`
    const page = await this.#get(path, JSON_BODY_LIMIT)
    return parseIntegrityPage(page, this.#scope, afterRevision, limit, this.#limits.maxCiphertextBytes)
  }

  /** Uploads a content again that the service has lost. */
  async restore(issue: IntegrityIssue, ciphertext: Uint8Array): Promise<void> {
    const path = this.#objectPath(issue)
    const bytes = new Uint8Array(ciphertext)
    requireContent(bytes, issue)
    const answer = await this.#requests.json({
      path,
      maxBytes: JSON_BODY_LIMIT,
      method: 'PUT',
      headers: BYTES_TYPE,
      body: bytes,
      contentBytes: bytes.length,
    })
    requireState(answer, ['restored'])
  }

  async download(object: ObjectRevision): Promise<Uint8Array> {
    const { ciphertextBytes } = object
    const path = this.#objectPath(object)
    const exchange = { path, maxBytes: ciphertextBytes, contentBytes: ciphertextBytes }
    const bytes = await this.#carry(ciphertextBytes, () => this.#requests.bytes(exchange))
    requireContent(bytes, object)
    return bytes
  }

  #carry<Result>(bytes: number, work: () => Promise<Result>): Promise<Result> {
    return bytes > SHARING_BYTES ? this.#inTurn(work) : work()
  }

  #objectPath({ itemId, revision, ciphertextBytes }: ObjectRevision): string {
    requireUuidV4(itemId, 'id')
    const isValid = isIntegerIn(revision, 1) && isIntegerIn(ciphertextBytes, 1, this.#limits.maxCiphertextBytes)
    require(isValid, 'invalid_request')
    return `/items/${itemId}/revisions/${revision}?epoch=${this.#scope.epoch}`
  }

  #ownRequest(request: MutationRequest): MutationRequest {
    const validated = parseMutationRequest(request, this.#limits)
    this.scope(validated.scope)
    return validated
  }

  #get(path: string, maxBytes: number): Promise<unknown> {
    return this.#requests.json({ path, maxBytes })
  }

  async #post(path: string, request: MutationRequest): Promise<unknown> {
    const body = JSON.stringify(this.#ownRequest(request))
    return this.#requests.json({ path, maxBytes: JSON_BODY_LIMIT, method: 'POST', headers: JSON_TYPE, body })
  }
}
