import { pathIdentityKey } from '#shared/paths/index.ts'
import type { SyncScope } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import {
  type FileCodec,
  type FileItemHeader,
  type ItemCapture,
  type ItemIdentity,
  type OpenedFile,
  type PutCapture,
  referenceOf,
} from '../codecs/index.ts'
import { type FileMeasure, isSameContent } from './vault-files.ts'

/** A version by all but its content. */
export type VersionMetadata = { kind: 'delete' } | Omit<PutCapture, 'ciphertext'>

export const measureOf = (header: FileItemHeader | null): FileMeasure | null =>
  header && { byteLength: header.plaintextBytes, sha256: header.plaintextSha256 }

const measureBytes = (bytes: Uint8Array): FileMeasure => ({
  byteLength: bytes.length,
  sha256: sha256Hex(bytes),
})

/** Opens and seals the versions of a binding's files. Deletions and missing versions have neither header nor content. */
export class ItemVersions {
  readonly #codec: FileCodec
  readonly #scope: SyncScope
  readonly #fail: (code: string) => never

  constructor(codec: FileCodec, scope: SyncScope, fail: (code: string) => never) {
    this.#codec = codec
    this.#scope = scope
    this.#fail = fail
  }

  identity(itemId: string): ItemIdentity {
    return { scope: this.#scope, itemId }
  }

  header(itemId: string, metadataCiphertext: string): FileItemHeader {
    return this.#codec.describe(this.identity(itemId), metadataCiphertext)
  }

  describe(itemId: string, version: VersionMetadata | null): FileItemHeader | null {
    if (version?.kind !== 'put') return null
    const header = this.header(itemId, version.metadataCiphertext)
    this.#codec.assertPathClaim(this.#scope, header.path, version.pathClaim)
    if (this.#codec.fingerprint(header) !== version.fingerprint) this.#fail('snapshot-fingerprint-mismatch')
    return header
  }

  open(itemId: string, capture: ItemCapture | null): OpenedFile | null {
    if (capture?.kind !== 'put') return null
    const opened = this.#codec.open(this.identity(itemId), referenceOf(capture), capture.ciphertext)
    if (opened.capture.fingerprint !== capture.fingerprint) this.#fail('snapshot-fingerprint-mismatch')
    return opened
  }

  /** Returns only a part of the content. */
  preview(itemId: string, capture: ItemCapture, maxBytes: number, start: number): Uint8Array | null {
    if (capture.kind !== 'put') return null
    const reference = referenceOf(capture)
    const preview = this.#codec.preview(this.identity(itemId), reference, capture.ciphertext, maxBytes, start)
    if (preview.fingerprint !== capture.fingerprint) this.#fail('snapshot-fingerprint-mismatch')
    return preview.plaintext
  }

  /** Without a previous version, the new one gets a key of its own; an unchanged one stays as it is. */
  seal(itemId: string, path: string, bytes: Uint8Array | null, previous: ItemCapture | null = null): ItemCapture {
    if (!bytes) return { kind: 'delete' }
    const header = this.describe(itemId, previous)
    const isUnchanged =
      header &&
      pathIdentityKey(header.path) === pathIdentityKey(path) &&
      isSameContent(measureOf(header), measureBytes(bytes))
    if (previous && isUnchanged) return previous
    const metadata = previous?.kind === 'put' ? previous.metadataCiphertext : null
    return this.#codec.seal(this.identity(itemId), path, bytes, metadata)
  }

  pathClaim(path: string): string {
    return this.#codec.pathClaim(this.#scope, path).leaf
  }
}
