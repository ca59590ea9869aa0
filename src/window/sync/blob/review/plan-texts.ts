import { pathBaseName, withoutClosingSlashes } from '#shared/paths/index.ts'
import type { PreflightReview } from '#shared/sync/service/index.ts'
import { countText } from '../count-text.ts'
import { formatByteSize } from '../settings/storage-size.ts'

export const fileNameOfPath = (path: string): string => pathBaseName(withoutClosingSlashes(path)) || path

interface PlanText {
  impact: string
  /** The label of the button that confirms. */
  confirm: string
}

/** What connecting means, in plain words. */
export function describePlan(plan: PreflightReview): PlanText {
  const { mergeAllowed, localCount, remoteCount, localBytes, remoteBytes } = plan
  const { localOnly, remoteOnly, collisions } = plan.counts
  switch (plan.risk) {
    case 'download_only':
      return {
        impact: `${countText(remoteCount, 'cloud file')} (${formatByteSize(remoteBytes)}) will be downloaded into this empty folder.`,
        confirm: 'Download into this empty folder',
      }
    case 'upload_only':
      return {
        impact: mergeAllowed
          ? `${countText(localCount, 'local file')} (${formatByteSize(localBytes)}) will be encrypted and staged. The cloud vault stays unchanged until Yorv commits the full reviewed set at once.`
          : `Uploading ${countText(localCount, 'local file')} to an empty cloud vault is blocked because this server cannot commit the full reviewed set atomically. No files were uploaded.`,
        confirm: 'Upload these files',
      }
    case 'empty':
      return {
        impact: 'Both sides are empty. Connecting will not move or delete any files.',
        confirm: 'Connect empty vaults',
      }
    case 'identical':
      return {
        impact: `Both sides already contain the same ${countText(localCount, 'file')}. Connecting will not move, overwrite, or delete anything.`,
        confirm: 'Connect these matching files',
      }
    case 'merge_safe':
      return {
        impact: mergeAllowed
          ? `No same-path differences were found. Yorv will add ${countText(localOnly, 'local-only file')} to the cloud in one commit and download ${countText(remoteOnly, 'cloud-only file')}. Existing files will not be overwritten or deleted.`
          : 'No same-path differences were found, but this server cannot guarantee an atomic additive merge. Connecting remains blocked.',
        confirm: 'Merge and keep all files',
      }
    case 'merge_keep_both':
      return {
        impact: `Yorv found ${countText(collisions, 'same-path difference')}. Cloud versions will remain at their original paths, and each local version will be preserved as a separate sync-conflict copy. ${countText(localOnly, 'local-only file')} will also be added. Nothing will be overwritten or deleted.`,
        confirm: 'Merge and keep both versions',
      }
    case 'merge_blocked':
      return {
        impact:
          'Same-path differences were found. Yorv will not choose a winner, overwrite either copy, or delete files automatically.',
        confirm: 'Connect empty vaults',
      }
    case 'remote_repair_blocked':
      return {
        impact:
          'The cloud vault contains duplicate paths. Connecting is blocked until those files can be repaired without risking data loss.',
        confirm: 'Connect empty vaults',
      }
    default:
      return {
        impact:
          'Both sides already contain files. This connection is blocked because it cannot yet be committed atomically.',
        confirm: 'Connect empty vaults',
      }
  }
}

/** The kinds of files that take part. */
export function includedTypes({ syncToggles }: PreflightReview['effectiveSettings']): string {
  const { images, audio, pdf } = syncToggles
  return ['Markdown notes', images && 'Images', audio && 'Audio', pdf && 'PDFs'].filter(Boolean).join(', ')
}
