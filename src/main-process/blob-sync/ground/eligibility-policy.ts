import { isAtOrBelow, normalizeSyncPath } from '#shared/paths/index.ts'
import { DEFAULT_SYNC_TYPE_TOGGLES, type SyncTypeToggles } from '#shared/sync/index.ts'
import { isPullStagingPath, isRecoveryQuarantinePath } from '#shared/sync/service/staging-names.ts'
import type {
  EligibilityReport,
  EligibilityVerdict,
  IncompleteSubtree,
  LocalScanResult,
  SkipReason,
  SkipRecord,
} from './types.ts'

export const SYNC_MAX_FILE_BYTES = 10 * 1024 * 1024

const ALWAYS = ['md', 'brain', 'yorv-lock', 'yorv-keys']
const IMAGES = ['bmp', 'png', 'jpg', 'jpeg', 'gif', 'svg', 'webp']
const AUDIO = ['mp3', 'wav', 'm4a', 'ogg', 'oga', 'opus', 'flac', 'webm', '3gp']

const SYSTEM_DIRECTORIES = new Set(['node_modules', '.git'])
const PRIVATE_FOLDER = '.yorv'

const ENDS_SCAN = new Set<SkipReason>([
  'invalid-path',
  'oversized',
  'unreadable-file',
  'unreadable-directory',
  'symbolic-link',
])
const UNREPORTED = new Set<SkipReason>(['hidden-path', 'system-directory', 'unsupported-type'])

/** Whether the scan could not read the whole vault because of this skipped entry. */
export const isScanIncompleteReason = (reason: SkipReason): boolean => ENDS_SCAN.has(reason)
export const isReportableSkipReason = (reason: SkipReason): boolean => !UNREPORTED.has(reason)

const extensionOf = (name: string) => /.\.([^.]*)$/.exec(name)?.[1]?.toLowerCase()

function displayPath(path: unknown): string {
  if (typeof path !== 'string' || !path || /[\u0000-\u001f\u007f]/.test(path)) return '<invalid-path>'
  return `/${path.replaceAll('\\', '/').replace(/^\//, '')}`
}

interface PolicyOptions {
  syncToggles?: SyncTypeToggles
  excludedFolders?: readonly string[]
  maxFileBytes?: number
}

export type SyncEligibilityPolicy = ReturnType<typeof createSyncEligibilityPolicy>

/** Decides which files and folders take part in sync. */
export function createSyncEligibilityPolicy({
  syncToggles = DEFAULT_SYNC_TYPE_TOGGLES,
  excludedFolders = [],
  maxFileBytes = SYNC_MAX_FILE_BYTES,
}: PolicyOptions = {}) {
  const lower = (name: string) => name.toLocaleLowerCase('en-US')
  const excluded = new Set(excludedFolders.map(lower))
  const switchedOff = new Map<string, SkipReason>()
  if (!syncToggles.images) for (const type of IMAGES) switchedOff.set(type, 'images-disabled')
  if (!syncToggles.audio) for (const type of AUDIO) switchedOff.set(type, 'audio-disabled')
  if (!syncToggles.pdf) switchedOff.set('pdf', 'pdf-disabled')
  const supported = new Set([...ALWAYS, ...IMAGES, ...AUDIO, 'pdf'])

  function normalize(path: string): string | undefined {
    try {
      return normalizeSyncPath(path)
    } catch {
      return undefined
    }
  }

  function refuseFolder(name: string): SkipReason | undefined {
    if (SYSTEM_DIRECTORIES.has(name.toLowerCase())) return 'system-directory'
    if (name.startsWith('.') && name !== PRIVATE_FOLDER) return 'hidden-path'
    return excluded.has(lower(name)) ? 'excluded-folder' : undefined
  }

  function refuseFile(path: string, size: number | undefined): SkipReason | undefined {
    if (isPullStagingPath(path) || isRecoveryQuarantinePath(path)) return 'hidden-path'
    const folders = path.slice(1).split('/')
    const name = folders.pop()!
    for (const folder of folders) {
      const reason = refuseFolder(folder)
      if (reason) return reason
    }
    if (name.startsWith('.')) return 'hidden-path'
    const extension = extensionOf(name)
    if (extension === undefined || !supported.has(extension)) return 'unsupported-type'
    return switchedOff.get(extension) ?? (size !== undefined && size > maxFileBytes ? 'oversized' : undefined)
  }

  return {
    normalize,

    evaluateFile(given: string, size?: number): EligibilityVerdict {
      const path = normalize(given)
      if (path === undefined)
        return { eligible: false, path: displayPath(given), reason: 'invalid-path', scope: 'path' }
      const reason = refuseFile(path, size)
      return reason ? { eligible: false, path, reason, scope: 'path' } : { eligible: true, path }
    },

    /** Looks at the folder's own name alone: the scan has judged those above it. */
    evaluateDirectory(given: string): EligibilityVerdict {
      const path = normalize(given)
      if (path === undefined)
        return { eligible: false, path: displayPath(given), reason: 'invalid-path', scope: 'subtree' }
      const reason = refuseFolder(path.slice(path.lastIndexOf('/') + 1))
      return reason ? { eligible: false, path, reason, scope: 'subtree' } : { eligible: true, path }
    },
  }
}

export const toSkipRecord = (
  { path, reason, scope }: Extract<EligibilityVerdict, { eligible: false }>,
  side: SkipRecord['side'],
  bytes?: number,
): SkipRecord => ({ path, reason, side, scope, ...(reason === 'oversized' && bytes !== undefined && { bytes }) })

/** Why the scan's not finding a tracked file does not mean that it is gone. */
export function createTrackedPathCheck(
  policy: SyncEligibilityPolicy,
  { skipped, incompleteSubtrees }: Pick<LocalScanResult, 'skipped' | 'incompleteSubtrees'>,
): (path: string) => SkipRecord | undefined {
  const skippedFiles = new Map(skipped.filter(({ scope }) => scope === 'path').map((record) => [record.path, record]))
  return (path) => {
    const verdict = policy.evaluateFile(path)
    if (!verdict.eligible) return toSkipRecord(verdict, 'local')
    const record = skippedFiles.get(path)
    if (record) return record
    const subtree = incompleteSubtrees.find((tree) => isAtOrBelow(path, tree.path))
    return subtree && { path, reason: subtree.reason, side: 'local', scope: 'subtree' }
  }
}

export function buildEligibilityReport(found: {
  localEligibleFileCount: number
  localSkipped: readonly SkipRecord[]
  incompleteSubtrees: readonly IncompleteSubtree[]
  remoteEligibleFileCount: number
  remoteSkipped: readonly SkipRecord[]
  deletionInferenceBlocked: readonly SkipRecord[]
}): EligibilityReport {
  const isComplete = (skips: readonly SkipRecord[]) => !skips.some(({ reason }) => isScanIncompleteReason(reason))
  const { localSkipped, incompleteSubtrees, remoteSkipped, deletionInferenceBlocked } = found
  return {
    local: {
      scanComplete: incompleteSubtrees.length === 0 && isComplete(localSkipped),
      eligibleFileCount: found.localEligibleFileCount,
      skipped: [...localSkipped],
      incompleteSubtrees: [...incompleteSubtrees],
    },
    remote: {
      scanComplete: isComplete(remoteSkipped),
      eligibleFileCount: found.remoteEligibleFileCount,
      skipped: [...remoteSkipped],
    },
    deletionInferenceBlocked: [...deletionInferenceBlocked],
    hasUnresolvedItems:
      incompleteSubtrees.length + deletionInferenceBlocked.length > 0 ||
      [...localSkipped, ...remoteSkipped].some(({ reason }) => isReportableSkipReason(reason)),
  }
}
