import { whyUnsaved } from '#shared/files/index.ts'
import { errorCode, errorText } from '#shared/result.ts'

export const UNLOCK_TO_IMPORT = 'Unlock the protected folder before importing files into it.'

/** A failure whose text is for the user. */
export class ProtectionFailure extends Error {}

/** A locked text could not be opened for good, and its readable copy not be deleted. */
export class LeftOpen extends ProtectionFailure {}

/** The disk's own words would name a hidden file that was being written. */
export const failureText = (path: string, error: unknown): string =>
  errorCode(error) ? whyUnsaved(path, error) : errorText(error)

/** Failures of the disk name the user's file from here on. */
export async function naming<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    throw errorCode(error) ? new ProtectionFailure(failureText(path, error), { cause: error }) : error
  }
}
