import { z } from 'zod'
import {
  PREFLIGHT_BLOCKED_REASONS,
  PREFLIGHT_RISKS,
  type PreflightReview,
  type PreflightSummary,
  type RiskyPathExamples,
} from '#shared/sync/service/index.ts'
import { nonEmptyStringSchema } from '../../channels/index.ts'
import type { PreflightPlan } from './types.ts'

const RISKY_PATH_EXAMPLE_LIMIT = 5

function giveExamples(plan: PreflightPlan): RiskyPathExamples {
  const lists = {
    localOnly: plan.localOnly,
    remoteOnly: plan.remoteOnly,
    collisions: plan.collisions,
    remoteDuplicates: plan.remoteDuplicates,
    remoteRecoveries: plan.remoteRecoveries ?? [],
  }
  const first = (list: readonly { path: string }[]) => list.slice(0, RISKY_PATH_EXAMPLE_LIMIT).map(({ path }) => path)
  return {
    limit: RISKY_PATH_EXAMPLE_LIMIT,
    localOnly: first(lists.localOnly),
    remoteOnly: first(lists.remoteOnly),
    collisions: first(lists.collisions),
    remoteDuplicates: first(lists.remoteDuplicates),
    remoteRecoveries: first(lists.remoteRecoveries),
    hasMore: Object.values(lists).some((list) => list.length > RISKY_PATH_EXAMPLE_LIMIT),
  }
}

/** What the user sees of a plan: its lists may be as long as the vault. */
export function summarizePreflightPlan(plan: PreflightPlan): PreflightReview {
  const { identical, localOnly, remoteOnly, collisions, remoteDuplicates, remoteRecoveries, ...rest } = plan
  return {
    ...rest,
    effectiveSettings: structuredClone(plan.effectiveSettings),
    counts: {
      identical: identical.length,
      localOnly: localOnly.length,
      remoteOnly: remoteOnly.length,
      collisions: collisions.length,
      remoteDuplicates: remoteDuplicates.length,
      remoteRecoveries: remoteRecoveries?.length ?? 0,
    },
    riskyPathExamples: giveExamples(plan),
  }
}

/** What a setup keeps of a plan. */
export const summarizePreflight = (plan: PreflightPlan): PreflightSummary => ({
  manifestCursor: plan.manifestCursor,
  manifestSnapshotDigest: plan.manifestSnapshotDigest,
  localCount: plan.localCount,
  remoteCount: plan.remoteCount,
  remoteBlobCount: plan.remoteBlobCount,
  localBytes: plan.localBytes,
  remoteBytes: plan.remoteBytes,
  inspectedLocalBytes: plan.inspectedBytes.local,
  inspectedRemoteBytes: plan.inspectedBytes.remote,
  plannedUploadBytes: plan.plannedTransferBytes.upload,
  plannedDownloadBytes: plan.plannedTransferBytes.download,
  identicalCount: plan.identical.length,
  localOnlyCount: plan.localOnly.length,
  remoteOnlyCount: plan.remoteOnly.length,
  collisionCount: plan.collisions.length,
  duplicateCount: plan.remoteDuplicates.length,
  localDigest: plan.localDigest,
  remoteDigest: plan.remoteDigest,
  settingsDigest: plan.settingsDigest,
  effectiveSettings: structuredClone(plan.effectiveSettings),
  riskyPathExamples: giveExamples(plan),
  risk: plan.risk,
  mergeAllowed: plan.mergeAllowed,
  ...(plan.blockedReason && { blockedReason: plan.blockedReason }),
})

/** Whether the files go up as one upload that appears as a whole. */
export const usesAtomicUpload = ({ risk, localOnlyCount }: Pick<PreflightSummary, 'risk' | 'localOnlyCount'>) =>
  risk === 'upload_only' || risk === 'merge_keep_both' || (risk === 'merge_safe' && localOnlyCount > 0)

export const countSchema = z.int().nonnegative()
export const sha256Schema = z.string().regex(/^[0-9a-f]{64}$/i)
export const syncPathSchema = z.string().startsWith('/')

const effectiveSettingsSchema = z.object({
  syncToggles: z.object({ images: z.boolean(), audio: z.boolean(), pdf: z.boolean() }),
  excludedFolders: z.array(nonEmptyStringSchema),
})

const examples = z.array(syncPathSchema)
const riskyPathExamplesSchema = z
  .object({
    limit: z.int().positive(),
    localOnly: examples,
    remoteOnly: examples,
    collisions: examples,
    remoteDuplicates: examples,
    remoteRecoveries: z.array(z.string()).default([]),
    hasMore: z.boolean(),
  })
  .refine(({ limit, localOnly, remoteOnly, collisions, remoteDuplicates }) =>
    [localOnly, remoteOnly, collisions, remoteDuplicates].every((paths) => paths.length <= limit),
  )

const summaryShape = z.object({
  manifestCursor: countSchema,
  manifestSnapshotDigest: sha256Schema,
  localCount: countSchema,
  remoteCount: countSchema,
  remoteBlobCount: countSchema,
  localBytes: countSchema,
  remoteBytes: countSchema,
  inspectedLocalBytes: countSchema,
  inspectedRemoteBytes: countSchema,
  plannedUploadBytes: countSchema,
  plannedDownloadBytes: countSchema,
  identicalCount: countSchema,
  localOnlyCount: countSchema,
  remoteOnlyCount: countSchema,
  collisionCount: countSchema,
  duplicateCount: countSchema,
  localDigest: nonEmptyStringSchema,
  remoteDigest: nonEmptyStringSchema,
  settingsDigest: nonEmptyStringSchema,
  effectiveSettings: effectiveSettingsSchema,
  riskyPathExamples: riskyPathExamplesSchema,
  risk: z.enum(PREFLIGHT_RISKS),
  mergeAllowed: z.boolean(),
  blockedReason: z.enum(PREFLIGHT_BLOCKED_REASONS).optional(),
})

function countsAgree(s: PreflightSummary): boolean {
  const blobsAgree = s.duplicateCount > 0 ? s.remoteCount < s.remoteBlobCount : s.remoteCount === s.remoteBlobCount
  return (
    blobsAgree &&
    s.duplicateCount <= s.remoteCount &&
    s.identicalCount + s.localOnlyCount + s.collisionCount === s.localCount &&
    s.identicalCount + s.remoteOnlyCount + s.collisionCount === s.remoteCount &&
    s.inspectedLocalBytes === s.localBytes &&
    s.inspectedRemoteBytes === s.remoteBytes
  )
}

/** What each risk says about the two sides, and why it may be blocked. */
function riskAgrees(s: PreflightSummary): boolean {
  const both = s.localCount > 0 && s.remoteCount > 0
  const isUnique = s.duplicateCount === 0
  switch (s.risk) {
    case 'empty':
      return s.localCount === 0 && s.remoteCount === 0 && s.mergeAllowed
    case 'identical':
      return (
        s.localCount > 0 && s.identicalCount === s.localCount && s.identicalCount === s.remoteCount && s.mergeAllowed
      )
    case 'upload_only': {
      const isNew = s.remoteBlobCount === 0 && s.manifestCursor === 0
      const reason = s.mergeAllowed ? undefined : 'atomic_remote_commit_required'
      return s.localCount > 0 && s.remoteCount === 0 && (isNew || !s.mergeAllowed) && s.blockedReason === reason
    }
    case 'download_only':
      return s.localCount === 0 && s.remoteCount > 0 && s.mergeAllowed
    case 'merge_safe': {
      const reason = s.mergeAllowed ? undefined : 'atomic_remote_commit_required'
      return both && s.collisionCount === 0 && isUnique && s.blockedReason === reason
    }
    case 'merge_keep_both':
      return both && s.collisionCount > 0 && isUnique && s.mergeAllowed
    case 'merge_blocked': {
      const isKnown = s.collisionCount > 0 && s.blockedReason === 'conflicts_require_review'
      return both && !s.mergeAllowed && (isKnown || s.blockedReason === 'atomic_remote_commit_required')
    }
    case 'remote_repair_blocked':
      return !isUnique && !s.mergeAllowed && s.blockedReason === 'remote_duplicate_repair_required'
  }
}

function transferAgrees({ risk, ...s }: PreflightSummary): boolean {
  const isMerge = risk === 'merge_safe' || risk === 'merge_keep_both'
  return (
    isMerge ||
    (s.plannedUploadBytes === (risk === 'upload_only' ? s.localBytes : 0) &&
      s.plannedDownloadBytes === (risk === 'download_only' ? s.remoteBytes : 0))
  )
}

export const preflightSummarySchema = summaryShape.refine(
  (summary) =>
    countsAgree(summary) &&
    riskAgrees(summary) &&
    transferAgrees(summary) &&
    (!summary.mergeAllowed || (summary.duplicateCount === 0 && summary.blockedReason === undefined)),
)
