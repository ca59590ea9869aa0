import { expect, test } from 'vitest'
import { decode } from '#shared/channels/codec.ts'
import type { ToPage } from '#shared/channels/protocol.ts'
import { encodeAnswer } from './encode-answer.ts'

test('a long list goes in pieces that are the whole list together', async () => {
  const list = [...Array.from({ length: 6001 }, (_, id) => ({ id })), new Date(5), new Uint8Array([1, 2]), null]
  const messages: ToPage[] = []
  for await (const { text, frames } of encodeAnswer(7, list)) {
    const received = frames.map((frame) => Uint8Array.from(frame).buffer)
    messages.push(decode(text.toString(), received) as ToPage)
  }
  expect(messages.map(([kind, id]) => [kind, id])).toEqual([
    ['part', 7],
    ['part', 7],
    ['part', 7],
    ['part', 7],
    ['answer', 7],
  ])
  expect(messages.flatMap(([, , entries]) => entries)).toEqual(list)
})
