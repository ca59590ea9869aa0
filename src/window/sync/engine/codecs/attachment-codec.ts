import {
  type AttachmentState,
  FoundationAttachmentStateError,
  validateAttachmentState,
} from '#shared/sync/items/index.ts'
import type { ProtocolLimits } from '../protocol/index.ts'
import type { ChangeReference, ItemCapture, ItemIdentity, PutCapture } from './item-capture.ts'
import { StateEnvelopeCodec, type StateEnvelopeHeader } from './state-envelope-codec.ts'

function fail(code: string): never {
  throw new FoundationAttachmentStateError(code)
}

function parseState(text: string): AttachmentState {
  const state = validateAttachmentState(JSON.parse(text))
  return JSON.stringify(state) === text ? state : fail('noncanonical-state')
}

/** Seals the links between notes and their attachments, and opens them. */
export class AttachmentCodec {
  readonly #envelopes: StateEnvelopeCodec

  constructor(vaultKey: Uint8Array, limits: ProtocolLimits) {
    this.#envelopes = new StateEnvelopeCodec(vaultKey, limits, {
      format: 'yorv-sync-attachment-envelope/1',
      fingerprintInfo: 'attachment',
      maxContentBytes: 2048,
      fail,
    })
  }

  dispose(): void {
    this.#envelopes.sealing.dispose()
  }

  identity(identity: ItemIdentity): ItemIdentity {
    return this.#envelopes.identity(identity)
  }

  fingerprint(header: StateEnvelopeHeader): string {
    return this.#envelopes.fingerprint(header)
  }

  recognizes(metadataCiphertext: string): boolean {
    return this.#envelopes.recognizes(metadataCiphertext)
  }

  describe(identity: ItemIdentity, metadataCiphertext: string): StateEnvelopeHeader {
    return this.#envelopes.describe(identity, metadataCiphertext)
  }

  seal(identity: ItemIdentity, state: AttachmentState): PutCapture {
    const bound = this.identity(identity)
    return this.#envelopes.seal(bound, JSON.stringify(validateAttachmentState(state)))
  }

  open(identity: ItemIdentity, change: ChangeReference, ciphertext: Uint8Array) {
    const { text, capture } = this.#envelopes.open(identity, change, ciphertext)
    return { state: parseState(text), capture }
  }

  openCapture(identity: ItemIdentity, capture: ItemCapture): AttachmentState {
    return parseState(this.#envelopes.openCapture(identity, capture).text)
  }
}
