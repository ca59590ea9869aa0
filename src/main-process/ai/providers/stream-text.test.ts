import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { readStreamText } from './stream-text.ts'

async function read(pieces: Iterable<string>, separator: string): Promise<string[]> {
  const body = Readable.toWeb(Readable.from([...pieces].map((piece) => Buffer.from(piece))))
  const parts: string[] = []
  for await (const part of readStreamText(body as ReadableStream<Uint8Array>, separator)) parts.push(part)
  return parts
}

test.each([
  [['a\nb', '\nc'], '\n', ['a', 'b']],
  [['a\n', '\nb\n', 'c\n', '\n', '\n'], '\n\n', ['a', 'b\nc']],
])('%j ends its parts at %j', async (pieces, separator, parts) => {
  expect(await read(pieces, separator)).toEqual(parts)
})

test('a stream without separators is read as quickly as any', { timeout: 5000 }, async () => {
  const piece = 'x'.repeat(500)
  expect(await read([...Array(10_000).fill(piece), '\n'], '\n')).toEqual([piece.repeat(10_000)])
})
