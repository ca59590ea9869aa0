import { createHash } from 'node:crypto'
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { provideModel } from './model-files.ts'

const MODEL = Buffer.alloc(1_000_000, 'model')

test('a download goes on where it was cut off, and what is wrong or damaged is replaced', async () => {
  let sent = MODEL
  let cutOff: () => unknown
  const requests: string[] = []
  const server = createServer((request, response) => {
    if (request.url !== '/elsewhere') {
      requests.push(request.url!)
      response.writeHead(302, { location: '/elsewhere' }).end()
      return
    }
    const { range } = request.headers
    requests.push(range ?? 'all')
    const from = Number(/\d+/.exec(range ?? '0'))
    response.writeHead(from ? 206 : 200, { 'content-length': Math.max(MODEL.length, sent.length) - from })
    if (sent.length >= MODEL.length) response.end(sent.subarray(from))
    else response.write(sent)
    cutOff = () => response.destroy()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const folder = tempFolder()
  onTestFinished(() => {
    server.close()
    rmSync(folder, { recursive: true })
  })
  const sha256 = createHash('sha256').update(MODEL).digest('hex')
  const pinned = {
    modelName: 'small',
    revision: 'abc',
    files: [{ name: 'model.onnx', from: 'onnx/model.onnx', sha256, mostBytes: MODEL.length }],
  }
  const provide = () =>
    provideModel(folder, pinned, { hub: `http://127.0.0.1:${(server.address() as AddressInfo).port}` })
  const file = join(folder, 'small/model.onnx')

  sent = Buffer.alloc(2 * MODEL.length)
  await expect(provide()).rejects.toThrow('download larger than expected')
  rmSync(`${file}.partial`)
  sent = Buffer.alloc(MODEL.length, 'other')
  await expect(provide()).rejects.toThrow('checksum mismatch')
  sent = MODEL.subarray(0, 500_000)
  const broken = expect(provide()).rejects.toThrow('terminated')
  await expect.poll(() => statSync(`${file}.partial`, { throwIfNoEntry: false })?.size).toBe(sent.length)
  cutOff!()
  await broken
  sent = MODEL
  await provide()
  expect(readFileSync(file).equals(MODEL)).toBe(true)
  writeFileSync(file, MODEL.subarray(0, 10))
  await provide()
  await provide()
  expect(readFileSync(file).equals(MODEL)).toBe(true)
  const address = '/small/resolve/abc/onnx/model.onnx'
  expect(requests).toEqual([address, 'all', address, 'all', address, 'all', address, 'bytes=500000-', address, 'all'])
})
