import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { provideModel } from './model-files.ts'

const MODEL = Buffer.alloc(100_000, 'model')

test('a download goes on where it was cut off, and a wrong file is refused', async () => {
  let sent = MODEL
  const ranges: (string | undefined)[] = []
  const server = createServer((request, response) => {
    if (request.url === '/elsewhere') {
      ranges.push(request.headers.range)
      const from = Number(/\d+/.exec(request.headers.range ?? '0'))
      response.writeHead(from ? 206 : 200).end(sent.subarray(from))
      return
    }
    const digest = createHash('sha256').update(MODEL).digest('hex')
    response
      .writeHead(302, { location: '/elsewhere', 'x-linked-etag': `"${digest}"`, 'x-linked-size': MODEL.length })
      .end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const folder = tempFolder()
  onTestFinished(() => {
    server.close()
    rmSync(folder, { recursive: true })
  })
  mkdirSync(join(folder, 'small'))
  writeFileSync(join(folder, 'small/vocab.txt'), '')
  const provide = () => provideModel(folder, 'small', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)

  sent = Buffer.alloc(MODEL.length, 'other')
  await expect(provide()).rejects.toThrow('checksum mismatch')
  sent = MODEL.subarray(0, 50_000)
  await expect(provide()).rejects.toThrow('download truncated')
  sent = MODEL
  expect(readFileSync(join(await provide(), 'model.onnx')).equals(MODEL)).toBe(true)
  expect(ranges).toEqual([undefined, undefined, 'bytes=50000-'])
})
