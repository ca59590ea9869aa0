import { readableError } from '#shared/files/index.ts'
import { errorCode } from '#shared/result.ts'

/** An error as an answer that users can read, with a line in the log when it has a name there. */
export async function answering<Answer>(
  what: string | null,
  work: () => Promise<Answer>,
): Promise<Answer | { success: false; error: string; code?: string }> {
  try {
    return await work()
  } catch (error) {
    if (what) console.error(`${what}:`, error)
    return { success: false, error: readableError(error), code: errorCode(error) }
  }
}
