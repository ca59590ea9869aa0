import {
  type AttachmentState,
  FoundationAttachmentStateError,
  validateAttachmentState,
} from '#shared/sync/items/index.ts'
import type { ProtocolLimits } from '../protocol/index.ts'
import type { ChangeReference, ItemCapture, ItemIdentity, PutCapture } from './item-capture.ts'
import { StateEnvelopeCodec } from './state-envelope-codec.ts'

function fail(code: string): never {
  throw new FoundationAttachmentStateError(code)
}

function parseState(text: string): AttachmentState {
  const state = validateAttachmentState(JSON.parse(text))
  return JSON.stringify(state) === text ? state : fail('noncanonical-state')
}

/** Seals the links between notes and their attachments, and opens them. */
export class AttachmentCodec extends StateEnvelopeCodec {
  constructor(vaultKey: Uint8Array, limits: ProtocolLimits) {
    super(vaultKey, limits, {
      format: 'yorv-sync-attachment-envelope/1',
      fingerprintInfo: 'attachment',
      maxContentBytes: 2048,
      fail,
    })
  }

  seal(identity: ItemIdentity, state: AttachmentState): PutCapture {
    const bound = this.identity(identity)
    return this.sealText(bound, JSON.stringify(validateAttachmentState(state)))
  }

  open(identity: ItemIdentity, change: ChangeReference, ciphertext: Uint8Array) {
    const { text, capture } = this.openText(identity, change, ciphertext)
    return { state: parseState(text), capture }
  }

  openCapture(identity: ItemIdentity, capture: ItemCapture): AttachmentState {
    return parseState(this.openCapturedText(identity, capture))
  }
}
