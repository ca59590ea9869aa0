import { encode } from '#shared/channels/codec.ts'

export interface EncodedAnswer {
  text: string | Buffer
  frames: Uint8Array[]
}

const LONG_LIST = 5000
const ENTRIES_AT_ONCE = 1000

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

/** The listing of a large vault would hold up everybody for half a second, so long lists are encoded in pieces. */
export async function encodeAnswer(id: number, value: unknown): Promise<EncodedAnswer> {
  const whole = () => encode(['answer', id, value])
  if (!Array.isArray(value) || value.length < LONG_LIST) return whole()
  const pieces: Buffer[] = []
  let hasMarks = false
  for (let from = 0; from < value.length; from += ENTRIES_AT_ONCE) {
    const { text, frames } = encode(value.slice(from, from + ENTRIES_AT_ONCE))
    // Byte arrays are numbered through the whole message.
    if (frames.length > 0) return whole()
    hasMarks ||= text.startsWith(' ')
    pieces.push(Buffer.from(`${from > 0 ? ',' : ''}${text.slice(text.indexOf('[') + 1, -1)}`))
    await nextTurn()
  }
  const start = `${hasMarks ? ' ' : ''}["answer",${id},[`
  return { text: Buffer.concat([Buffer.from(start), ...pieces, Buffer.from(']]')]), frames: [] }
}
