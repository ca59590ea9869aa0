import { createHash } from 'node:crypto'
import { z } from 'zod'

export const PROTOCOL = 'yorv-sync-foundation/1'
export const MAX_CIPHERTEXT_BYTES = 10 * 1024 * 1024 + 28
export const MAX_METADATA_BYTES = 32 * 1024

export const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

export const uuid = z.string().regex(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
export const digest = z.string().regex(/^[0-9a-f]{64}$/)
const count = z.number().int().min(0).max(Number.MAX_SAFE_INTEGER)

const base64Bytes = (text: string) => {
  const bytes = Buffer.from(text, 'base64')
  return bytes.toString('base64') === text ? bytes.length : null
}
export const base64 = (bytes: number) => z.string().refine((text) => base64Bytes(text) === bytes, `not ${bytes} bytes`)

export const anyBase64 = (most = Infinity) =>
  z.string().refine((text) => {
    const bytes = base64Bytes(text)
    return bytes !== null && bytes >= 1 && bytes <= most
  }, 'not bounded base64')

const metadata = anyBase64(MAX_METADATA_BYTES)

const pathClaim = z
  .strictObject({ leaf: digest, ancestors: z.array(digest).max(63) })
  .refine(({ leaf, ancestors }) => new Set([leaf, ...ancestors]).size === ancestors.length + 1, 'doubled commitment')

const storedObject = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('candidate'),
    id: uuid,
    ciphertextSha256: digest,
    ciphertextBytes: count.min(1).max(MAX_CIPHERTEXT_BYTES),
  }),
  z.strictObject({ kind: z.literal('revision'), revision: count.min(1) }),
])

const put = z.strictObject({
  kind: z.literal('put'),
  object: storedObject,
  metadataCiphertext: metadata,
  pathClaim: pathClaim.nullable(),
})

export const mutationRequest = z
  .strictObject({
    protocol: z.literal(PROTOCOL),
    scope: z.strictObject({ vaultId: z.string(), epoch: count.min(1) }),
    operationId: uuid,
    itemId: uuid,
    itemType: z.enum(['file', 'state']),
    expectedRevision: count,
    mutation: z.discriminatedUnion('kind', [z.strictObject({ kind: z.literal('delete') }), put]),
  })
  .refine(({ mutation, expectedRevision }) => mutation.kind === 'put' || expectedRevision > 0, 'nothing to delete')
  .refine(
    ({ mutation, itemType }) => mutation.kind === 'delete' || (mutation.pathClaim !== null) === (itemType === 'file'),
    'only files have a path claim, and all have one',
  )
  .refine(
    ({ mutation, expectedRevision }) =>
      mutation.kind === 'delete' ||
      mutation.object.kind === 'candidate' ||
      mutation.object.revision <= expectedRevision,
    'refers to a later revision',
  )

export type MutationRequest = z.infer<typeof mutationRequest>

/** Numbers in addresses are plain decimals. */
export const decimal = (least: number, most = Number.MAX_SAFE_INTEGER) =>
  z
    .string()
    .regex(/^(0|[1-9]\d{0,15})$/)
    .transform(Number)
    .refine((value) => value >= least && value <= most, `not within ${least} and ${most}`)

const vaultName = z
  .string()
  .min(1)
  .max(128)
  .refine((name) => name === name.trim() && !/[\u0000-\u001f\u007f]/.test(name) && name.isWellFormed(), 'no valid name')

export const vaultCreation = z.strictObject({ operationId: uuid, name: vaultName })
