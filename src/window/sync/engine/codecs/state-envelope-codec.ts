import { bytesToHex } from '@noble/hashes/utils.js'
import type { SyncScope } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { hasExactFields, isIntegerIn, isSha256Hex, type ProtocolLimits } from '../protocol/index.ts'
import type { ChangeReference, ItemCapture, ItemIdentity, PutCapture } from './item-capture.ts'
import { ENVELOPE_OVERHEAD, type Fail, isSameIdentity, ItemSealing, validateItemIdentity } from './item-sealing.ts'

/** What is sealed beside the content of an item without a path. The order of the fields is part of the format. */
interface StateEnvelopeHeader {
  format: string
  scope: SyncScope
  itemId: string
  plaintextSha256: string
  plaintextBytes: number
  /** The key of the content, sealed with the vault key. */
  wrappedDek: string
}

interface StateKind {
  format: string
  /** Keeps the fingerprints of one kind apart from those of others. */
  fingerprintInfo: string
  maxContentBytes: number
  fail: Fail
}

const HEADER_FIELDS = ['format', 'scope', 'itemId', 'plaintextSha256', 'plaintextBytes', 'wrappedDek'] as const

/** Seals and opens the texts of items that have no path. What they mean is known to the codec of their kind. */
export abstract class StateEnvelopeCodec {
  protected readonly sealing: ItemSealing
  readonly #kind: StateKind
  readonly #limits: ProtocolLimits

  constructor(vaultKey: Uint8Array, { maxCiphertextBytes, maxMetadataBytes }: ProtocolLimits, kind: StateKind) {
    this.sealing = new ItemSealing(vaultKey, kind.fail)
    this.#limits = { maxCiphertextBytes, maxMetadataBytes }
    this.#kind = kind
  }

  dispose(): void {
    this.sealing.dispose()
  }

  identity(identity: ItemIdentity): ItemIdentity {
    this.sealing.assertUsable()
    return validateItemIdentity(identity, this.#limits)
  }

  fingerprint({ format, scope, itemId, plaintextSha256, plaintextBytes }: StateEnvelopeHeader): string {
    const text = JSON.stringify({ format, scope, itemId, plaintextSha256, plaintextBytes })
    return bytesToHex(this.sealing.digest('yorv-sync-foundation-semantic-v1', this.#kind.fingerprintInfo, text))
  }

  /** Whether the metadata is that of an item of this kind. */
  recognizes(metadataCiphertext: string): boolean {
    try {
      const header = this.sealing.openHeader(metadataCiphertext, this.#limits) as Partial<StateEnvelopeHeader> | null
      return header?.format === this.#kind.format
    } catch {
      return false
    }
  }

  describe(identity: ItemIdentity, metadataCiphertext: string): StateEnvelopeHeader {
    const { format, fail } = this.#kind
    const expected = this.identity(identity)
    const value = this.sealing.openHeader(metadataCiphertext, this.#limits)
    if (!hasExactFields(value, HEADER_FIELDS) || value.format !== format) return fail('invalid-header')
    if (!isSameIdentity(this.identity(value as unknown as ItemIdentity), expected)) fail('identity-mismatch')
    const { plaintextSha256, plaintextBytes } = value
    if (!isSha256Hex(plaintextSha256)) return fail('invalid-content-hash')
    if (!isIntegerIn(plaintextBytes, 1, this.#maxContentBytes())) return fail('invalid-content-length')
    const wrappedDek = this.sealing.requireWrappedKey(value.wrappedDek)
    return { format, ...expected, plaintextSha256, plaintextBytes, wrappedDek }
  }

  /** Every version has a new key. The identity is one that `identity` has returned. */
  protected sealText(identity: ItemIdentity, text: string): PutCapture {
    const plaintext = new TextEncoder().encode(text)
    if (plaintext.length > this.#maxContentBytes()) this.#kind.fail('content-too-large')
    const dataKey = syncCrypto.generateDataKey()
    try {
      const header: StateEnvelopeHeader = {
        format: this.#kind.format,
        ...identity,
        plaintextSha256: sha256Hex(plaintext),
        plaintextBytes: plaintext.length,
        wrappedDek: this.sealing.wrapDataKey(dataKey),
      }
      return {
        kind: 'put',
        fingerprint: this.fingerprint(header),
        metadataCiphertext: this.sealing.sealHeader(header, this.#limits),
        ciphertext: syncCrypto.sealEnvelope(dataKey, plaintext),
        pathClaim: null,
      }
    } finally {
      dataKey.fill(0)
    }
  }

  protected openText(
    identity: ItemIdentity,
    change: ChangeReference,
    ciphertext: Uint8Array,
  ): { text: string; capture: PutCapture } {
    const { fail } = this.#kind
    const header = this.describe(identity, change.metadataCiphertext)
    const sealed = ciphertext.slice()
    const isAnnounced =
      change.pathClaim === null &&
      sealed.length === change.ciphertextBytes &&
      sealed.length === header.plaintextBytes + ENVELOPE_OVERHEAD &&
      sha256Hex(sealed) === change.ciphertextSha256
    if (!isAnnounced) fail('ciphertext-mismatch')
    const dataKey = this.sealing.unwrapDataKey(header.wrappedDek)
    let plaintext: Uint8Array
    try {
      plaintext = syncCrypto.openEnvelope(dataKey, sealed)
    } finally {
      dataKey.fill(0)
    }
    if (sha256Hex(plaintext) !== header.plaintextSha256) fail('plaintext-mismatch')
    return {
      text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(plaintext),
      capture: {
        kind: 'put',
        fingerprint: this.fingerprint(header),
        metadataCiphertext: change.metadataCiphertext,
        ciphertext: sealed,
        pathClaim: null,
      },
    }
  }

  /** Opens a version that this device has stored. */
  protected openCapturedText(identity: ItemIdentity, capture: ItemCapture): string {
    const { fail } = this.#kind
    if (capture.kind !== 'put') return fail('snapshot-fingerprint-mismatch')
    const opened = this.openText(identity, referenceOf(capture), capture.ciphertext)
    if (opened.capture.fingerprint !== capture.fingerprint) fail('snapshot-fingerprint-mismatch')
    return opened.text
  }

  #maxContentBytes(): number {
    return Math.min(this.#kind.maxContentBytes, this.#limits.maxCiphertextBytes - ENVELOPE_OVERHEAD)
  }
}

/** What a change with this content would say about it. */
export const referenceOf = ({ metadataCiphertext, pathClaim, ciphertext }: PutCapture): ChangeReference => ({
  metadataCiphertext,
  pathClaim,
  ciphertextBytes: ciphertext.length,
  ciphertextSha256: sha256Hex(ciphertext),
})
