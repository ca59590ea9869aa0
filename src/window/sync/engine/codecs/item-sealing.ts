import { fromBase64, toBase64 } from '#shared/sync/base64.ts'
import { requireUuidV4, validateSyncScope } from '#shared/sync/binding/index.ts'
import { SYNC_KEY_BYTES } from '#shared/sync/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { canonicalBase64Length, type ProtocolLimits, requireLimits } from '../protocol/index.ts'
import type { ItemIdentity } from './item-capture.ts'

/** What sealing adds to the length of a text. */
export const ENVELOPE_OVERHEAD = 28
const WRAPPED_KEY_BYTES = SYNC_KEY_BYTES + ENVELOPE_OVERHEAD

/** Fails with the error class of the codec that calls. */
export type Fail = (code: string) => never

export function validateItemIdentity({ scope, itemId }: ItemIdentity, limits: ProtocolLimits): ItemIdentity {
  requireLimits(limits)
  return { scope: validateSyncScope(scope), itemId: requireUuidV4(itemId, 'itemId') }
}

export const isSameIdentity = (a: ItemIdentity, b: ItemIdentity): boolean =>
  a.itemId === b.itemId && a.scope.vaultId === b.scope.vaultId && a.scope.epoch === b.scope.epoch

/** The keys of one codec, until they are wiped, and what all items are sealed and opened with. */
export class ItemSealing {
  readonly #vaultKey: Uint8Array
  readonly #fail: Fail
  #metadataKey: Uint8Array | null = null
  #isDisposed = false

  constructor(vaultKey: Uint8Array, fail: Fail) {
    if (!(vaultKey instanceof Uint8Array) || vaultKey.length !== SYNC_KEY_BYTES) fail('invalid-vault-key')
    this.#vaultKey = vaultKey.slice()
    this.#fail = fail
  }

  dispose(): void {
    this.#vaultKey.fill(0)
    this.#metadataKey?.fill(0)
    this.#metadataKey = null
    this.#isDisposed = true
  }

  assertUsable(): void {
    if (this.#isDisposed) this.#fail('disposed')
  }

  /** Each under a key that is derived for the label and the info. */
  digests(label: string, info: string, texts: readonly string[]): Uint8Array[] {
    this.assertUsable()
    return syncCrypto.keyedDigests(this.#vaultKey, label, info, texts)
  }

  digest(label: string, info: string, text: string): Uint8Array {
    return this.digests(label, info, [text])[0]!
  }

  #headerKey(): Uint8Array {
    this.assertUsable()
    return (this.#metadataKey ??= syncCrypto.deriveMetadataKey(this.#vaultKey))
  }

  sealHeader(header: object, { maxMetadataBytes }: ProtocolLimits): string {
    const sealed = syncCrypto.sealEnvelope(this.#headerKey(), new TextEncoder().encode(JSON.stringify(header)))
    return sealed.length <= maxMetadataBytes ? toBase64(sealed) : this.#fail('metadata-too-large')
  }

  /** The header as it was sealed, unchecked. */
  openHeader(metadataCiphertext: string, { maxMetadataBytes }: ProtocolLimits): unknown {
    if (canonicalBase64Length(metadataCiphertext, maxMetadataBytes) === null) this.#fail('invalid-encoding')
    const key = this.#headerKey()
    try {
      const opened = syncCrypto.openEnvelope(key, fromBase64(metadataCiphertext))
      return JSON.parse(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(opened))
    } catch {
      return this.#fail('metadata-authentication-failed')
    }
  }

  wrapDataKey(dataKey: Uint8Array): string {
    return toBase64(syncCrypto.wrapDataKey(this.#vaultKey, dataKey))
  }

  /** The wrapped key, if it is one by its length. */
  requireWrappedKey(value: unknown): string {
    if (canonicalBase64Length(value, WRAPPED_KEY_BYTES) !== WRAPPED_KEY_BYTES) this.#fail('invalid-encoding')
    return value as string
  }

  /** The caller wipes the key. */
  unwrapDataKey(wrappedKey: string): Uint8Array {
    return syncCrypto.unwrapDataKey(this.#vaultKey, fromBase64(wrappedKey))
  }
}
