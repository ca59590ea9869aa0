import { accessSync, constants } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '#shared/result.ts'
import { resolvePathAliases } from './path-aliases.ts'

/** Whether the file exists, but the user may not read it. */
export const isAccessDenied = (error: unknown): boolean =>
  ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Whether a save would fail: it writes to the file, and creates another one in the same folder. */
export function isWriteProtected(path: string): boolean {
  try {
    const [, target] = resolvePathAliases(path)
    accessSync(target, constants.W_OK)
    accessSync(dirname(target), constants.W_OK)
    return false
  } catch (error) {
    return isAccessDenied(error) || errorCode(error) === 'EROFS'
  }
}
