import type { Fetcher } from '#shared/sync/service/index.ts'

const PATIENCE_MS = 60_000
const PIECE_BYTES = 64 * 1024

/** Hands the bytes over as the line takes them. */
function streamPieces(bytes: Uint8Array, onPiece: () => void): ReadableStream<Uint8Array> {
  let start = 0
  return new ReadableStream({
    pull(controller) {
      onPiece()
      if (start >= bytes.length) return controller.close()
      controller.enqueue(bytes.subarray(start, start + PIECE_BYTES))
      start += PIECE_BYTES
    },
  })
}

/**
 * A request fails when nothing moves on it for a while, since its run would hold the folder for as long. A slow one
 * takes its time.
 */
export const createServiceFetch =
  (patienceMs = PATIENCE_MS): Fetcher =>
  async (url, { body, headers, signal, ...init }) => {
    const stalled = new AbortController()
    const timer = setTimeout(() => stalled.abort(new Error('the sync service stopped responding')), patienceMs).unref()
    const moved = () => void timer.refresh()
    const bytes = typeof body === 'string' && body.length > PIECE_BYTES ? Buffer.from(body) : null
    const response = await fetch(url, {
      ...init,
      signal: AbortSignal.any([stalled.signal, ...(signal ? [signal] : [])]),
      ...(bytes
        ? {
            headers: { ...(headers as Record<string, string>), 'content-length': String(bytes.length) },
            body: streamPieces(bytes, moved),
            duplex: 'half',
          }
        : { headers, body }),
    } as RequestInit)
    moved()
    if (!response.body) {
      clearTimeout(timer)
      return response
    }
    const watch = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        moved()
        controller.enqueue(piece)
      },
      flush: () => clearTimeout(timer),
    })
    return new Response(response.body.pipeThrough(watch), response)
  }

export const serviceFetch = createServiceFetch()
