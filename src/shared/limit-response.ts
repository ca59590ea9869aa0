/** Far more than any service answers with. */
const MOST_BYTES = 64 * 1024 * 1024

/**
 * The same response, whose body fails once it gets longer than it may. The bytes are counted unpacked, since a few
 * compressed ones can become gigabytes.
 */
export function limitResponse(response: Response, mostBytes = MOST_BYTES): Response {
  if (!response.body) return response
  let size = 0
  const counted = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        size += piece.length
        if (size > mostBytes) throw new Error('The response is too long')
        controller.enqueue(piece)
      },
    }),
  )
  return new Response(counted, response)
}
