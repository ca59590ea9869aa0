const MAX_COVER_BYTES = 8 * 1024 * 1024

/** The image of an answer; null for anything else, or when it is too large. */
export async function readCover(answer: Response): Promise<Uint8Array | null> {
  const isImage = answer.headers.get('content-type')?.startsWith('image/')
  if (!answer.ok || !isImage || Number(answer.headers.get('content-length')) > MAX_COVER_BYTES) {
    await answer.body?.cancel()
    return null
  }
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const piece of answer.body ?? []) {
    length += piece.length
    // Leaving the loop also ends the download.
    if (length > MAX_COVER_BYTES) return null
    pieces.push(piece)
  }
  return length > 0 ? Buffer.concat(pieces) : null
}
