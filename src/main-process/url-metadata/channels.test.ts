import { expect, test } from 'vitest'
import { registerUrlMetadataHandler } from './channels.ts'

test.each([
  ['http://localhost/reset/3f2a9c1b7d4e5f60718293a4b5c6d7e8', 'may work only once'],
  ['http://localhost/join?code=xJs7vPzEyQ-7rYRkDn3s', 'may work only once'],
  ['http://localhost/i/2f1b0c3e-94a4-4f6e-8a51-1d2c3b4a5f6e', 'may work only once'],
  ['http://localhost/@ann/how-i-learned-to-sail-3f2a9c1b7d4e', 'not public'],
  ['http://localhost/samsung-galaxy-s24-ultra-5g-256gb-12gb-ram', 'not public'],
  ['http://localhost/2024/01/15/getElementsByClassName-in-10-minutes', 'not public'],
])('the lookup of %s is refused: %s', async (url, reason) => {
  let lookUp = async (_page: unknown, _url: string): Promise<unknown> => null
  registerUrlMetadataHandler({ channels: { handle: (_name: string, run: typeof lookUp) => (lookUp = run) } as never })
  await expect(lookUp(null, url)).rejects.toThrow(reason)
})
