import { accessSync, constants } from 'node:fs'
import { errorCode } from '#shared/result.ts'

/** The user may not read it, though it is there. */
export const isAccessDenied = (error: unknown): boolean =>
  ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Asked in the same way before each save. */
export function isWriteProtected(path: string): boolean {
  try {
    accessSync(path, constants.W_OK)
    return false
  } catch (error) {
    return isAccessDenied(error) || errorCode(error) === 'EROFS'
  }
}
