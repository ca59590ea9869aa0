import { codedError, isUuidV4 } from '../binding/index.ts'

export const SYNC_ATTACHMENT_FORMAT = 'yorv-sync-attachment/1'
const MAX_FILE_NAME_BYTES = 1024

export class FoundationAttachmentStateError extends codedError('FoundationAttachmentStateError', 'Sync attachment') {}

/** Says which note an attached file belongs to. Note and file are named by their items, so both can move. */
export interface AttachmentState {
  format: typeof SYNC_ATTACHMENT_FORMAT
  noteItemId: string
  fileItemId: string
  fileName: string
  createdAt: number
}

function isFileName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value !== '.' &&
    value !== '..' &&
    !/[\u0000-\u001F\u007F/\\]/.test(value) &&
    value.isWellFormed() &&
    new TextEncoder().encode(value).length <= MAX_FILE_NAME_BYTES
  )
}

/** A new state with its fields in the order of its stored text. */
export function validateAttachmentState(value: unknown): AttachmentState {
  const refuse = (code: string): never => {
    throw new FoundationAttachmentStateError(code)
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return refuse('invalid-state')
  const { format, noteItemId, fileItemId, fileName, createdAt } = value as Record<string, unknown>
  if (format !== SYNC_ATTACHMENT_FORMAT || Object.keys(value).length !== 5) return refuse('invalid-state')
  const names = ['noteItemId', 'fileItemId', 'fileName', 'createdAt']
  if (!names.every((name) => Object.hasOwn(value, name))) return refuse('invalid-state')
  if (!isUuidV4(noteItemId) || !isUuidV4(fileItemId) || noteItemId === fileItemId) return refuse('invalid-reference')
  if (!isFileName(fileName)) return refuse('invalid-file-name')
  if (!Number.isSafeInteger(createdAt) || (createdAt as number) < 0) return refuse('invalid-created-at')
  return { format, noteItemId, fileItemId, fileName, createdAt: createdAt as number }
}
