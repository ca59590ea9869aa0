import { fromBase64, toBase64 } from '#shared/sync/base64.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import type { ItemCapture } from '../codecs/item-capture.ts'
import {
  isSha256Hex,
  parsePathClaim,
  type PathClaim,
  type ProtocolLimits,
  requireCanonicalBase64,
} from '../protocol/index.ts'
import { assertJournal } from './journal-error.ts'
import type { VersionRow } from './rows.ts'

/** A capture as a table's columns hold it. */
export interface CaptureSnapshot {
  pathClaim: PathClaim | null
  fingerprint: string
  metadata: string | null
  /** The ciphertext in Base64; empty once it was compacted. */
  body: string | null
  hash: string | null
  bytes: number | null
}

/** A capture as one text. The order of its fields is part of the format: SQL cuts the body out between its neighbours. */
export interface JournalCapture extends CaptureSnapshot {
  kind: 'put' | 'delete'
}

/** The limits that a capture is checked against. */
interface Limited {
  readonly limits: Readonly<ProtocolLimits>
}

type CaptureMetadata = Pick<ItemCapture & { kind: 'put' }, 'fingerprint' | 'metadataCiphertext' | 'pathClaim'>

function validateCaptureMetadata(
  { limits }: Limited,
  { fingerprint, metadataCiphertext, pathClaim }: CaptureMetadata,
  bytes: number,
  hash: string,
): void {
  assertJournal(isSha256Hex(fingerprint) && isSha256Hex(hash), 'invalid-capture')
  assertJournal(bytes > 0 && bytes <= limits.maxCiphertextBytes, 'capture-too-large')
  requireCanonicalBase64(metadataCiphertext, limits.maxMetadataBytes)
  if (pathClaim !== null) parsePathClaim(pathClaim)
}

export function snapshot(limited: Limited, capture: ItemCapture): CaptureSnapshot {
  if (capture.kind === 'delete') {
    return { pathClaim: null, fingerprint: 'delete', metadata: null, body: null, hash: null, bytes: null }
  }
  const { fingerprint, metadataCiphertext, ciphertext } = capture
  assertJournal(capture.kind === 'put' && isSha256Hex(fingerprint), 'invalid-capture')
  const bytes = ciphertext.length
  assertJournal(bytes > 0 && bytes <= limited.limits.maxCiphertextBytes, 'capture-too-large')
  const hash = sha256Hex(ciphertext)
  validateCaptureMetadata(limited, capture, bytes, hash)
  const pathClaim = capture.pathClaim && parsePathClaim(capture.pathClaim)
  return { pathClaim, fingerprint, metadata: metadataCiphertext, body: toBase64(ciphertext), hash, bytes }
}

export function serialize(limited: Limited, capture: ItemCapture): string {
  const stored: JournalCapture = { kind: capture.kind, ...snapshot(limited, capture) }
  return JSON.stringify(stored)
}

function decoded(body: string): Uint8Array | null {
  try {
    return fromBase64(body)
  } catch {
    return null
  }
}

function fromStored(limited: Limited, stored: JournalCapture): ItemCapture {
  const { kind, pathClaim, fingerprint, metadata, body, hash, bytes } = stored
  if (kind === 'delete') return { kind }
  assertJournal(body !== '' || !bytes, 'history-compacted')
  const longest = Math.ceil(limited.limits.maxCiphertextBytes / 3) * 4
  assertJournal(kind === 'put' && typeof body === 'string' && body.length <= longest, 'damaged-snapshot')
  const ciphertext = decoded(body)
  assertJournal(ciphertext && ciphertext.length === bytes && sha256Hex(ciphertext) === hash, 'damaged-snapshot')
  const capture = { kind, fingerprint, metadataCiphertext: metadata!, ciphertext, pathClaim }
  validateCaptureMetadata(limited, capture, bytes, hash)
  return capture
}

export const deserialize = (limited: Limited, text: string): ItemCapture =>
  fromStored(limited, JSON.parse(text) as JournalCapture)

export const captureFromRow = (limited: Limited, row: VersionRow): ItemCapture =>
  fromStored(limited, {
    kind: row.kind,
    pathClaim: JSON.parse(row.path_claim_json) as PathClaim | null,
    fingerprint: row.fingerprint,
    metadata: row.metadata_ciphertext,
    body: row.ciphertext_base64,
    hash: row.ciphertext_sha256,
    bytes: row.ciphertext_bytes,
  })

/** What distinguishes one version from another. */
interface Version {
  kind: 'put' | 'delete'
  fingerprint?: string
}

/** Whether both are the same version. A deletion is as good as none. */
export function sameCapture(one: Version | null, other: Version | null): boolean {
  const content = (version: Version | null) => (version?.kind === 'put' ? version.fingerprint : null)
  return content(one) === content(other)
}
