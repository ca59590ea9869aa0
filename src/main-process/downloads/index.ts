import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { errorText } from '#shared/result.ts'

/** Returns the SHA-256 hash of the whole file, as 64 digits. */
export async function digestOf(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash, { signal })
  return hash.digest('hex')
}

interface Saving {
  /** What the file holds already; the body is its rest. Without it the file is written anew. */
  from?: number
  /** The download ends with an error before the file gets larger. */
  mostBytes: number
  signal?: AbortSignal
  /** Hears how large the file gets with each piece. */
  onBytes?(size: number): void
}

/** Writes the body of an answer to a file, piece by piece. Returns the file's size. */
export async function saveBody(
  body: NonNullable<Response['body']>,
  path: string,
  { from = 0, mostBytes, signal, onBytes }: Saving,
): Promise<number> {
  let size = from
  async function* count(pieces: AsyncIterable<Uint8Array>) {
    for await (const piece of pieces) {
      size += piece.length
      if (size > mostBytes) throw new Error('download larger than expected')
      onBytes?.(size)
      yield piece
    }
  }
  const target = createWriteStream(path, { flags: from ? 'a' : 'w' })
  await pipeline(Readable.fromWeb(body as ReadableStream), count, target, { signal })
  return size
}

const networkFailure = /\b(?:ENOTFOUND|EAI_AGAIN|ECONN\w+|E(?:NET|HOST)\w+|\w*TIMEDOUT|\w+_TIMEOUT)\b/
export const NO_CONNECTION = 'No server could be reached. Check your internet connection, then try again.'

/** Whether a program's or library's error code tells that there was no way to the server. */
export const isNetworkFailure = (code: string): boolean => networkFailure.test(code)

/** A failed request says what went wrong only in its cause. Users read this. */
export function describeFailure(error: unknown): string {
  if (!(error instanceof TypeError && error.cause)) return errorText(error)
  // Without a network, no name is found.
  const { hostname, code = '' } = error.cause as { hostname?: string; code?: string }
  if (hostname) return `${hostname} could not be reached`
  return isNetworkFailure(code) ? NO_CONNECTION : `${error.message}: ${errorText(error.cause)}`
}
