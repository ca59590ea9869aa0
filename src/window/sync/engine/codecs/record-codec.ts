import { bytesToHex } from '@noble/hashes/utils.js'
import { FoundationRecordError } from '#shared/sync/items/index.ts'
import type { RecordKind } from '#shared/sync/projections.ts'
import type { ProtocolLimits } from '../protocol/index.ts'
import type { ChangeReference, ItemCapture, ItemIdentity, PutCapture } from './item-capture.ts'
import { canonicalRecordJson, MAX_RECORD_BYTES, type RecordDocument, validateRecord } from './record-document.ts'
import { StateEnvelopeCodec } from './state-envelope-codec.ts'

function fail(code: string): never {
  throw new FoundationRecordError(code)
}

/** Seals inbox captures and portable settings, and opens them. */
export class RecordCodec extends StateEnvelopeCodec {
  constructor(vaultKey: Uint8Array, limits: ProtocolLimits) {
    super(vaultKey, limits, {
      format: 'yorv-sync-record-envelope/1',
      fingerprintInfo: 'record',
      maxContentBytes: MAX_RECORD_BYTES,
      fail,
    })
  }

  /** Returns the same id on all devices. It has the form of a random id. */
  itemId(kind: RecordKind, key: string): string {
    const bytes = this.sealing.digest('yorv-sync-record-identity-v1', kind, key).slice(0, 16)
    bytes[6] = (bytes[6]! & 0x0f) | 0x40
    bytes[8] = (bytes[8]! & 0x3f) | 0x80
    return bytesToHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
  }

  seal(identity: ItemIdentity, record: RecordDocument): PutCapture {
    const bound = this.identity(identity)
    this.#requireIdentity(record, bound.itemId)
    return this.sealText(bound, canonicalRecordJson(record))
  }

  open(identity: ItemIdentity, change: ChangeReference, ciphertext: Uint8Array) {
    const { text, capture } = this.openText(identity, change, ciphertext)
    return { record: this.#parseRecord(text, identity.itemId), capture }
  }

  openCapture(identity: ItemIdentity, capture: ItemCapture): RecordDocument {
    return this.#parseRecord(this.openCapturedText(identity, capture), identity.itemId)
  }

  #parseRecord(text: string, itemId: string): RecordDocument {
    const record = validateRecord(JSON.parse(text))
    if (canonicalRecordJson(record) !== text) fail('noncanonical-record')
    this.#requireIdentity(record, itemId)
    return record
  }

  #requireIdentity({ kind, key }: RecordDocument, itemId: string): void {
    if (this.itemId(kind, key) !== itemId) fail('record-identity-mismatch')
  }
}
