class FoundationBodyError extends Error {
  override readonly name = 'FoundationBodyError'
  readonly code: 'invalid_body' | 'body_too_large'

  constructor(code: FoundationBodyError['code']) {
    super(code)
    this.code = code
  }
}

/** The announced length of a compressed answer is not that of the bytes read. */
function announcedLength({ headers }: Response, ignoreCompressed: boolean): number | null {
  const text = headers.get('content-length')
  const encoding = headers.get('content-encoding')
  if (text === null || (ignoreCompressed && encoding && encoding !== 'identity')) return null
  const length = Number(text)
  if (!/^(0|[1-9]\d*)$/.test(text) || !Number.isSafeInteger(length)) throw new FoundationBodyError('invalid_body')
  return length
}

function join(chunks: Uint8Array[], length: number): Uint8Array {
  const bytes = new Uint8Array(length)
  let position = 0
  for (const chunk of chunks) {
    bytes.set(chunk, position)
    position += chunk.length
  }
  return bytes
}

async function readChunks(body: ReadableStream<Uint8Array>, maxBytes: number, signal: AbortSignal) {
  const reader = body.getReader()
  const cancel = () => void reader.cancel().catch(() => undefined)
  signal.addEventListener('abort', cancel, { once: true })
  try {
    const chunks: Uint8Array[] = []
    let total = 0
    for (;;) {
      const { done, value } = await reader.read()
      signal.throwIfAborted()
      if (done) return join(chunks, total)
      total += value.length
      if (total > maxBytes) throw new FoundationBodyError('body_too_large')
      chunks.push(value)
    }
  } catch (error) {
    cancel()
    throw error
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}

/** Reads an answer without ever holding more than `maxBytes` of it. */
export async function readResponseBody(
  response: Response,
  maxBytes: number,
  signal: AbortSignal,
  ignoreCompressedLength = false,
): Promise<Uint8Array> {
  signal.throwIfAborted()
  const { body } = response
  let announced: number | null
  try {
    announced = announcedLength(response, ignoreCompressedLength)
    if (announced !== null && announced > maxBytes) throw new FoundationBodyError('body_too_large')
  } catch (error) {
    void body?.cancel().catch(() => undefined)
    throw error
  }
  const bytes = body ? await readChunks(body, maxBytes, signal) : new Uint8Array()
  if (announced !== null && announced !== bytes.length) throw new FoundationBodyError('invalid_body')
  return bytes
}
