import { errorCode } from '#shared/result.ts'
import { TransportError, type SyncRunError, UNREACHABLE_TEXT } from '#shared/sync/service/index.ts'
import { AtomicInitialUploadError } from '../first-connection/index.ts'

const UNKNOWN: SyncRunError = { code: 'unknown', message: 'Sync failed. Please try again.' }

const BY_NAME: Record<string, SyncRunError> = {
  InitialSyncPreconditionError: {
    code: 'invalid_input',
    message: 'The selected folder or cloud vault changed after review. Review the refreshed plan before syncing.',
  },
  ReplacedFolderError: {
    code: 'invalid_input',
    message:
      'This folder was copied, or replaced by a backup. Sync has stopped, so that it deletes no newer notes. Disconnect the folder, and connect it anew.',
  },
}

/** The first one whose words are in the error's message, or in the code of a failed request. */
const BY_TEXT: [RegExp, SyncRunError][] = [
  [/network|manifest fetch failed/, { code: 'network', message: UNREACHABLE_TEXT }],
  [/auth|not authenticated/, { code: 'auth', message: 'Your session has expired. Please sign out and sign back in.' }],
  [
    // If a whole run gets "not found", the cloud vault is missing, because another device has deleted it.
    /vault.*required|required.*vault|^not_found$/s,
    { code: 'not_connected', message: 'No vault is connected. Open sync settings to connect a vault.' },
  ],
  [
    /decrypt|vaultkey/,
    {
      code: 'encryption',
      message: 'Encryption error. Please sign out and sign back in with your encryption password.',
    },
  ],
  [
    /quota|storage/,
    {
      code: 'quota_exceeded',
      message: 'You have run out of cloud storage. Delete some files or upgrade your plan.',
    },
  ],
  [/cancel/, { code: 'canceled', message: 'Sync canceled.' }],
]

/**
 * Returns the text that is searched for known errors. The message of a failed request comes from the service or the
 * system, and may say nothing.
 */
function wordsOf(error: unknown, message: string): string {
  // The names of files are no words of the message, and may hold any character.
  if (!(error instanceof TransportError) || error.code === 'unknown') return message.replace(/(^|[\s'"(<])\/.*/s, '')
  // A service that can't answer is as good as none.
  return error.code === 'server' && message.includes('manifest fetch failed') ? 'network' : error.code
}

/** What the user reads of a run that failed. */
export function syncErrorMessage(error: unknown): SyncRunError {
  const { name, message } = error instanceof Error ? error : new Error(String(error))
  if (errorCode(error) === 'recovery_required')
    return {
      code: 'recovery_required',
      message:
        'Sync stopped after a local change. Yorv preserved recovery evidence and must reconcile it before syncing again.',
    }
  // The error's message says which side has changed.
  if (error instanceof AtomicInitialUploadError && error.code === 'review_changed')
    return { code: 'invalid_input', message }
  const text = wordsOf(error, message.toLowerCase())
  return BY_NAME[name] ?? BY_TEXT.find(([words]) => words.test(text))?.[1] ?? UNKNOWN
}

const token = (value: unknown) => (typeof value === 'string' && /^[\w:-]{1,80}$/.test(value) ? value : null)

/** What of an error may stand in the log: no path, no key and nothing that the service said. */
export const summarizeSyncError = (error: unknown, defaultCode = 'recovery_required') => ({
  code: token(errorCode(error)) ?? defaultCode,
  name: (error instanceof Error && token(error.name)) || 'unknown',
})
