import { DISK_AWAY, DISK_SILENT, NOTE_LOCKED, VAULT_GONE } from '../notes/note-text.ts'
import { errorCode } from '../result.ts'

const CODES = {
  missing: ['ENOENT', 'ENOTDIR'],
  'vault gone': [VAULT_GONE],
  // A network disk whose program or server has ended stays mounted, but isn't connected any more.
  'disk away': [DISK_AWAY, 'ENODEV', 'ENOTCONN', 'ENXIO', 'EHOSTDOWN', 'EHOSTUNREACH', 'ENETDOWN', 'ENETUNREACH'],
  'disk silent': [DISK_SILENT, 'ETIMEDOUT'],
  'disk failing': ['EIO', 'ESTALE', 'EREMOTEIO'],
  'disk full': ['ENOSPC', 'EDQUOT'],
  'no permission': ['EACCES', 'EPERM', 'EROFS'],
  locked: [NOTE_LOCKED],
} as const

/** Why a file can't be read or written, as far as this tells the user what to do. */
export type FileTrouble = keyof typeof CODES | 'other'

const troubles = new Map<string, FileTrouble>(
  Object.entries(CODES).flatMap(([trouble, codes]) => codes.map((code) => [code, trouble as FileTrouble])),
)

/** All messages about files that can't be read or written follow from this. */
export const fileTrouble = (error: unknown): FileTrouble => troubles.get(errorCode(error) ?? '') ?? 'other'
