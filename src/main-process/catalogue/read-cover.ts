import { limitResponse } from '#shared/limit-response.ts'

const MAX_COVER_BYTES = 8 * 1024 * 1024

/** The image of an answer; null for anything else. Throws when it is too large. */
export async function readCover(answer: Response): Promise<Uint8Array | null> {
  if (!answer.ok || !answer.headers.get('content-type')?.startsWith('image/')) {
    await answer.body?.cancel()
    return null
  }
  const bytes = await limitResponse(answer, MAX_COVER_BYTES).arrayBuffer()
  return bytes.byteLength > 0 ? new Uint8Array(bytes) : null
}
