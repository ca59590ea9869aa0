import { sameNameText, type SkipReason, type SkipRecord } from '#shared/sync/service/index.ts'

const SKIP_REASONS: Record<SkipReason, string> = {
  'images-disabled': 'image sync is disabled',
  'audio-disabled': 'audio sync is disabled',
  'pdf-disabled': 'PDF sync is disabled',
  'excluded-folder': 'folder is excluded',
  'hidden-path': 'hidden path',
  'system-directory': 'system directory',
  'unsupported-type': 'unsupported file type',
  oversized: 'exceeds the file limit',
  'unreadable-file': 'file could not be read',
  'unreadable-directory': 'folder could not be read',
  'invalid-path': 'path is invalid',
  'symbolic-link': 'symbolic links are not followed',
  'same-name': 'another file has this name',
}

export const describeSkipReason = ({ reason, sameAs }: Pick<SkipRecord, 'reason' | 'sameAs'>): string | undefined =>
  sameAs ? sameNameText(sameAs) : SKIP_REASONS[reason]
