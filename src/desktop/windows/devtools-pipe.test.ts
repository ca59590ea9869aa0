import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { connectDevtools } from './devtools-pipe.ts'

test('messages are found wherever the pipe cuts them, and open questions fail with the browser', async () => {
  const output = new PassThrough()
  const pipe = connectDevtools(output, new PassThrough(), () => {})
  const heard: unknown[] = []
  pipe.session('page').on('Page.loaded', (params) => heard.push(params))
  const first = pipe.browser.send('First')
  const second = pipe.session('page').send('Second')
  const third = pipe.browser.send('Third')
  const bytes = Buffer.from(
    [
      '{"id":1,"result":"ä"}',
      '{"method":"Page.loaded","params":7,"sessionId":"page"}',
      '{"id":2,"error":{"message":"no"}}',
      '{"id"',
    ].join('\0'),
  )
  for (const byte of bytes) output.write(Buffer.of(byte))
  expect(await first).toBe('ä')
  await expect(second).rejects.toThrow('Second: no')
  output.destroy()
  await expect(third).rejects.toThrow('Third: the browser has ended')
  expect(heard).toEqual([7])
})
