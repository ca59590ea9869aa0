import { accessSync, constants } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '#shared/result.ts'
import { resolvePathAliases } from './path-aliases.ts'

/** The user may not read it, though it is there. */
export const isAccessDenied = (error: unknown): boolean =>
  ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Whether a save would fail: it needs the file, and a new one beside it. */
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
