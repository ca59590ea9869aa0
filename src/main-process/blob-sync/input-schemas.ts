import { z } from 'zod'
import { SYNC_RUN_TRIGGERS } from '#shared/sync/service/index.ts'
import { bytesSchema, nonEmptyStringSchema } from '../channels/index.ts'

const text = z.string()
const notNegative = z.number().nonnegative()
const keySchema = bytesSchema.nullable().default(null)
const shortId = nonEmptyStringSchema.max(200)

export const syncSaveSessionSchema = z.object({
  email: nonEmptyStringSchema,
  userId: text,
  sessionToken: nonEmptyStringSchema,
  // While the vault is locked there are no keys yet.
  masterKey: keySchema,
  vaultKey: keySchema,
  wrappedVaultKey: keySchema,
  encryptionSalt: keySchema,
  workerUrl: nonEmptyStringSchema,
})

export const syncCredentialsSchema = z.object({
  vaultKey: bytesSchema,
  sessionToken: nonEmptyStringSchema,
  workerUrl: nonEmptyStringSchema,
})
export const syncRunStartSchema = syncCredentialsSchema.extend({
  vaultId: text.optional(),
  trigger: z.enum(SYNC_RUN_TRIGGERS).optional(),
  connection: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('active') }),
      z.object({ kind: z.literal('provisional'), setupId: nonEmptyStringSchema }),
    ])
    .optional(),
})
export const syncRunIdSchema = z.object({ runId: nonEmptyStringSchema })
export const syncRunStatusSchema = syncRunIdSchema.partial()

export const bindingEndpointSchema = z.object({ localPath: nonEmptyStringSchema, remoteVaultId: nonEmptyStringSchema })
export const bindingPausedSchema = bindingEndpointSchema.extend({ paused: z.boolean() })
export const quotaSnapshotSchema = z.strictObject({
  ...bindingEndpointSchema.shape,
  quota: z
    .strictObject({ plan: nonEmptyStringSchema.max(100), used: notNegative, limit: notNegative.nullable() })
    .nullable(),
})
export const quotaNoticeAckSchema = z.strictObject({ ...bindingEndpointSchema.shape, blockedAt: notNegative })
export const deleteRemoteVaultSchema = z.strictObject({ expectedUserId: shortId, remoteVaultId: shortId })
export const deleteAccountSchema = z.strictObject({ expectedUserId: shortId })

const connectionPreview = syncCredentialsSchema.extend({
  localPath: nonEmptyStringSchema,
  remoteVaultId: nonEmptyStringSchema,
  remoteVaultName: nonEmptyStringSchema,
})
export const previewConnectionSchema = z.discriminatedUnion('mode', [
  connectionPreview.extend({ mode: z.literal('current_folder') }),
  connectionPreview.extend({ mode: z.literal('separate_folder') }),
])
export const confirmConnectionSchema = syncCredentialsSchema.extend({ setupId: nonEmptyStringSchema })
export const setupIdSchema = z.object({ setupId: nonEmptyStringSchema })
export const connectionStatusSchema = setupIdSchema.partial()
export const recoverConnectionSchema = z.discriminatedUnion('action', [
  confirmConnectionSchema.extend({ action: z.literal('resume') }),
  confirmConnectionSchema.extend({ action: z.literal('review') }),
  setupIdSchema.extend({ action: z.literal('discard') }),
  setupIdSchema.extend({ action: z.literal('finalize') }),
])

export const deletionDecisionBindingSchema = z.object({
  localVaultPath: nonEmptyStringSchema,
  remoteVaultId: nonEmptyStringSchema,
})
export const resolveDeletionDecisionSchema = deletionDecisionBindingSchema.extend({
  direction: z.enum(['local-to-cloud', 'cloud-to-local']),
  action: z.enum(['propagate-deletion', 'restore-locally', 'apply-deletion-locally', 'keep-locally-and-restore-cloud']),
  paths: z.array(nonEmptyStringSchema).min(1),
})
export const conflictBindingSchema = deletionDecisionBindingSchema
export const conflictIdSchema = conflictBindingSchema.extend({ id: nonEmptyStringSchema })
export const resolveConflictSchema = conflictIdSchema.extend({
  choice: z.enum(['mine', 'theirs', 'both']),
  versions: z.object({ originalHash: nonEmptyStringSchema, copyHash: nonEmptyStringSchema }),
})
