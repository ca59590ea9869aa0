import { z } from 'zod'
import { DAY_MS } from '#shared/paths/index.ts'

/**
 * What the handlers accept from a page. A field that is not listed is dropped, except where a record is strict
 * or loose. Handlers answer a rejection as their channel does; see parse-input.ts.
 */
const text = z.string()
export const nonEmptyStringSchema = text.min(1)
const name = nonEmptyStringSchema
const shortId = name.max(200)
const finite = z.number()
const notNegative = finite.nonnegative()

/** Raw bytes in any form that crosses from a page; handlers get a byte array over the same memory. */
const bytes = z
  .custom<ArrayBuffer | ArrayBufferView>(
    (value) => value instanceof ArrayBuffer || ArrayBuffer.isView(value),
    'expected bytes',
  )
  .transform((value) =>
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array(value.buffer, value.byteOffset, value.byteLength),
  )

// Files and folders

export const freshVaultSchema = z.object({
  seedFiles: z.array(z.object({ name, content: text })),
  dirName: name.optional(),
})

const isSafeSegment = (segment: string) =>
  segment !== '.' && segment !== '..' && !/[/\\\u0000-\u001f\u007f-\u009f]/.test(segment)

export const renameFileSchema = z.object({
  oldPath: name,
  newName: name.refine(isSafeSegment, 'newName must be a single safe path segment'),
})
export const moveFileSchema = z.object({ sourcePath: name, targetDir: name })
export const importExternalFileSchema = moveFileSchema
export const createFolderSchema = z.object({ parentPath: name, folderName: name })

export const protectPathSchema = z.object({
  sourcePath: name,
  password: name,
  recoveryQuestions: z.array(z.object({ question: text, answer: text })).optional(),
})
export const protectedAccessSchema = z.object({
  containerPath: name,
  password: text.optional(),
  recoveryAnswers: z.array(text).optional(),
})

export const confirmDialogSchema = z.object({ title: text, message: text, buttons: z.array(text).optional() })
export const exportHtmlSchema = z.object({ html: text, suggestedName: name })
export const exportMarkdownSchema = z.object({ content: text, suggestedName: name })

// Attachments and voice

export const saveImageSchema = z.object({ buffer: bytes, originalName: name, notePath: text.optional() })
export const addAttachmentSchema = z.object({ notePath: name, sourceFilePath: name })
export const addAttachmentFromBufferSchema = z.object({ notePath: name, buffer: bytes, fileName: name })

export const voiceRecordingSchema = z.object({
  audioBytes: bytes,
  mimeType: name,
  durationMs: finite,
  recordedAt: finite,
  deviceId: text.optional(),
  destinationFolder: text.optional(),
})
export const transcriptStatusSchema = z.object({
  id: name,
  status: z.enum(['pending', 'running', 'complete', 'failed', 'skipped']),
  provider: text.nullable(),
  error: text.nullable(),
})
export const transcriptClaimSchema = z.object({ id: name, provider: name })
export const transcriptDraftSchema = z.object({ id: name, transcript: text, provider: name })
export const voiceTranscriptApplySchema = z.object({ recordingId: name, transcript: text, provider: name })

/** Also the order in which downloaded models are listed. */
export const WHISPER_MODEL_TIERS = ['tiny', 'base', 'small', 'medium'] as const
const whisperTier = z.enum(WHISPER_MODEL_TIERS)
export const whisperTranscribeSchema = z.object({
  wavBytes: bytes,
  language: text.max(8).optional(),
  tier: whisperTier.optional(),
})
export const whisperTierSchema = z.object({ tier: whisperTier })

// Calendar, connectors and automations

export const meetingNoteEventSchema = z.looseObject({
  eventKey: name,
  title: text,
  startAt: text,
  endAt: text.optional(),
  calendarId: text,
  accountEmail: text,
  description: text.optional(),
  location: text.optional(),
  attendees: z.array(z.object({ email: text, name: text.optional(), responseStatus: text.optional() })).optional(),
  meetLink: text.optional(),
  htmlLink: text.optional(),
  isAllDay: z.boolean().optional(),
  status: text.optional(),
  organizer: z.object({ email: text, name: text.optional() }).optional(),
})

export const isoDateSchema = text.regex(/^\d{4}-\d{2}-\d{2}$/)
const longestRange = 42 * DAY_MS
export const calendarRangeSchema = z
  .object({ start: isoDateSchema, end: isoDateSchema, source: z.enum(['cache', 'live']) })
  .refine(({ start, end }) => start <= end && Date.parse(end) - Date.parse(start) <= longestRange, 'invalid range')

export const connectorCredentialsSchema = z.object({ providerId: name, clientId: text, clientSecret: text })

export const cronScheduleCreateSchema = z.object({
  name,
  cronExpression: name,
  actionType: name,
  actionConfig: z.record(text, z.unknown()),
  enabled: z.boolean().optional(),
})
export const cronScheduleUpdateSchema = cronScheduleCreateSchema.partial()

// Sync

export const syncSaveSessionSchema = z.object({
  email: name,
  userId: text,
  sessionToken: name,
  masterKey: bytes,
  vaultKey: bytes,
  wrappedVaultKey: bytes,
  workerUrl: name,
})

export const SYNC_RUN_TRIGGERS = [
  'manual',
  'file-change',
  'push-mutation',
  'startup',
  'app-resume',
  'ws-ping',
  'window-focus',
  'user-write',
  'remote-event',
  'unknown',
] as const

export const syncCredentialsSchema = z.object({ vaultKey: bytes, sessionToken: name, workerUrl: name })
export const syncRunStartSchema = syncCredentialsSchema.extend({
  vaultId: text.optional(),
  trigger: z.enum(SYNC_RUN_TRIGGERS).optional(),
  connection: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('active') }),
      z.object({ kind: z.literal('provisional'), setupId: name }),
    ])
    .optional(),
  recovery: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('established'), interruptedRunId: name }),
      z.object({ kind: z.literal('provisional'), interruptedRunId: name, recoveryId: name }),
    ])
    .optional(),
})
export const syncRunIdSchema = z.object({ runId: name })
export const syncRunStatusSchema = syncRunIdSchema.partial()

export const bindingEndpointSchema = z.object({ localPath: name, remoteVaultId: name })
export const bindingPausedSchema = bindingEndpointSchema.extend({ paused: z.boolean() })
export const quotaSnapshotSchema = z.strictObject({
  ...bindingEndpointSchema.shape,
  quota: z.strictObject({ plan: name.max(100), used: notNegative, limit: notNegative.nullable() }).nullable(),
})
export const quotaNoticeAckSchema = z.strictObject({ ...bindingEndpointSchema.shape, blockedAt: notNegative })
export const deleteRemoteVaultSchema = z.strictObject({ expectedUserId: shortId, remoteVaultId: shortId })
export const deleteAccountSchema = z.strictObject({ expectedUserId: shortId })

const connectionPreview = syncCredentialsSchema.extend({ localPath: name, remoteVaultId: name, remoteVaultName: name })
export const previewConnectionSchema = z.discriminatedUnion('mode', [
  connectionPreview.extend({ mode: z.literal('current_folder') }),
  connectionPreview.extend({ mode: z.literal('separate_folder') }),
])
export const confirmConnectionSchema = syncCredentialsSchema.extend({ setupId: name })
export const setupIdSchema = z.object({ setupId: name })
export const connectionStatusSchema = setupIdSchema.partial()
export const recoverConnectionSchema = z.discriminatedUnion('action', [
  confirmConnectionSchema.extend({ action: z.literal('resume') }),
  confirmConnectionSchema.extend({ action: z.literal('review') }),
  setupIdSchema.extend({ action: z.literal('discard') }),
  setupIdSchema.extend({ action: z.literal('finalize') }),
])

export const deletionDecisionBindingSchema = z.object({ localVaultPath: name, remoteVaultId: name })
export const resolveDeletionDecisionSchema = deletionDecisionBindingSchema.extend({
  direction: z.enum(['local-to-cloud', 'cloud-to-local']),
  action: z.enum(['propagate-deletion', 'restore-locally', 'apply-deletion-locally', 'keep-locally-and-restore-cloud']),
  paths: z.array(name).min(1),
})
export const conflictBindingSchema = deletionDecisionBindingSchema
export const conflictIdSchema = conflictBindingSchema.extend({ id: name })
export const resolveConflictSchema = conflictIdSchema.extend({ choice: z.enum(['mine', 'theirs', 'both']) })
