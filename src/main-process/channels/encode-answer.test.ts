import { expect, test } from 'vitest'
import { decode } from '#shared/channels/codec.ts'
import { encodeAnswer } from './encode-answer.ts'

test('a long list arrives as it was', async () => {
  const rows = Array.from({ length: 6001 }, (_, id) => ({ id, name: `[${id}]` }))
  const last = [{ when: new Date(5), nothing: undefined }, '\u0001m', null]
  for (const list of [rows, [...rows, ...last], [...rows, new Uint8Array([1, 2])]]) {
    const { text, frames } = await encodeAnswer(7, list)
    const received = frames.map((frame) => Uint8Array.from(frame).buffer)
    expect(decode(text.toString(), received)).toEqual(['answer', 7, list])
  }
})
