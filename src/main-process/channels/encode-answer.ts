import { encode } from '#shared/channels/codec.ts'
import type { ToPage } from '#shared/channels/protocol.ts'

export interface EncodedAnswer {
  text: string | Buffer
  frames: Uint8Array[]
}

const LONG_LIST = 5000
const ENTRIES_AT_ONCE = 2000

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))
const message = (content: ToPage) => encode(content)

function* piecesOf(list: unknown[]): Generator<unknown[]> {
  for (let from = 0; from < list.length; from += ENTRIES_AT_ONCE) yield list.slice(from, from + ENTRIES_AT_ONCE)
}

const isInPieces = (value: unknown): value is AsyncIterable<unknown[]> => Symbol.asyncIterator in Object(value)

/**
 * The listing of a large vault would hold up both sides for half a second. So a long list goes in pieces, and each
 * side finds time for others between them.
 */
export async function* encodeAnswer(id: number, value: unknown): AsyncGenerator<EncodedAnswer> {
  const pieces = isInPieces(value) ? value : Array.isArray(value) && value.length >= LONG_LIST ? piecesOf(value) : null
  for await (const piece of pieces ?? []) {
    yield message(['part', id, piece])
    await nextTurn()
  }
  yield message(['answer', id, pieces ? [] : value])
}
