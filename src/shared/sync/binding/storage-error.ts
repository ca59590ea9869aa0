import { errorCode } from '../../result.ts'

const DISK_FULL =
  /\b(?:ENOSPC|EDQUOT|SQLITE_FULL)\b|no space left|disk is full|out of space|OutOfSpace|insufficient storage/i

export const SECURE_STORAGE_TEXT =
  "Yorv cannot reach this device's secure storage, where your sync keys are kept. Unlock the device or allow keychain access, then retry. Your notes are unchanged."

/** The storage failure that the user can do something about, if it is one. */
export function mapStorageError(error: unknown): 'local_storage_full' | 'secure_storage_unavailable' | null {
  const { message } = (error ?? {}) as { message?: unknown }
  const text = typeof error === 'string' ? error : [errorCode(error), message].filter(Boolean).join(' ')
  if (text.includes('local_storage_full')) return 'local_storage_full'
  if (text.includes('secure_storage_unavailable')) return 'secure_storage_unavailable'
  if (DISK_FULL.test(text)) return 'local_storage_full'
  return /\bsecure_storage_[a-z_]+/.test(text) ? 'secure_storage_unavailable' : null
}
