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

/**
 * The listing of a large vault would hold up both sides for half a second. So a long list goes in pieces, and each
 * side finds time for others between them.
 */
export async function* encodeAnswer(id: number, value: unknown): AsyncGenerator<EncodedAnswer> {
  let from = 0
  if (Array.isArray(value) && value.length >= LONG_LIST) {
    for (; from + ENTRIES_AT_ONCE < value.length; from += ENTRIES_AT_ONCE) {
      yield message(['part', id, value.slice(from, from + ENTRIES_AT_ONCE)])
      await nextTurn()
    }
  }
  yield message(['answer', id, from ? (value as unknown[]).slice(from) : value])
}
