import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createDesktop, type Asset, type Desktop } from './index.ts'

const profile = tempFolder()
const server = createServer((request, response) => {
  response
    .writeHead(200, { 'Content-Type': 'text/html' })
    .end(`<title>${request.headers.host}${request.url}</title>text`)
})
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)
/** Its camera was held upright. */
const photo = Buffer.from(
  '/9j/4QAiRXhpZgAASUkqAAgAAAABABIBAwABAAAABgAAAAAAAAD/2wBDABALDA4MChAODQ4SERATGCgaGBYWGDEjJR0oOjM9PDkz' +
    'ODdASFxOQERXRTc4UG1RV19iZ2hnPk1xeXBkeFxlZ2P/wAALCAABAAIBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAAAf/EABQQAQAA' +
    'AAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AH//Z',
  'base64',
)
const firstWindow = { path: '/first', width: 900, height: 600 }
let desktop: Desktop

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  desktop = await createDesktop({
    kind: 'headless',
    test: true,
    profile,
    firstWindow,
    log() {},
    port: (server.address() as AddressInfo).port,
    entry: ({ id, path }) => `${path}?${id}`,
  })
})
afterAll(async () => {
  await desktop?.close()
  server.close()
})

test('without a screen windows behave as with one', async () => {
  // The page loaded long ago, but a late subscriber still gets its events.
  await new Promise((resolve) => setTimeout(resolve, 1500))
  const window = desktop.openWindow(firstWindow)
  const events: string[] = []
  for (const name of ['finished-loading', 'ready-to-show', 'show', 'focus', 'blur', 'hide', 'closed'] as const) {
    window.on(name, () => events.push(name))
  }
  await expect.poll(() => events.length, { timeout: 25_000 }).toBe(2)
  window.show()
  window.setBounds({ width: 700, height: 500 })
  const look = () => window.evaluate('[document.title, innerWidth, innerHeight]')
  await expect.poll(look, { timeout: 25_000 }).toEqual(['yorv.localhost/first?window-1', 700, 500])
  const stop = window.on('close', (keep) => {
    keep()
    window.hide()
  })
  window.close()
  stop()
  window.close()
  expect(events.slice(2)).toEqual(['show', 'focus', 'blur', 'hide', 'closed'])
  const next = desktop.openWindow({ ...firstWindow, path: '/next' })
  await expect.poll(() => next.evaluate('document.title'), { timeout: 25_000 }).toBe('yorv.localhost/next?window-2')
  expect(existsSync(join(profile, 'DevToolsActivePort'))).toBe(true)
})

test('the clipboard takes any text', async () => {
  const text = 'Zeile eins\n“two” \\ `three` ${4} 🙂'
  await desktop.clipboard.writeText(text)
  expect(await desktop.clipboard.readText()).toBe(text)
})

test.each([
  ['pages', {}, [595.92, 841.92]],
  ['slides', { landscapeSlides: true }, [960, 540]],
])('a PDF with %s shows pictures, runs no script and stays with its text', async (_name, options, size) => {
  const asked: string[] = []
  const asset = async (url: string): Promise<Asset> => {
    asked.push(url)
    return { status: 200, contentType: 'image/png', body: picture }
  }
  const html = `<meta http-equiv="refresh" content="0"><meta http-equiv="refresh" content="0;url=https://yorv.invalid">
    <img src="yorv-asset://vault/a.png"><img src="https://yorv.invalid/of-the-web.png"><script>new Image().src = 'yorv-asset://vault/script.png'</script><!--${'x'.repeat(3e6)}-->`
  const pdf = Buffer.from(await desktop.pdf(html, { ...options, asset })).toString('latin1')
  const box = /MediaBox\s*\[0 0 ([\d.]+) ([\d.]+)\]/
    .exec(pdf)!
    .slice(1)
    .map((value) => Math.round(Number(value) * 100) / 100)
  expect({ box, asked, pictures: pdf.includes('/Subtype /Image') }).toEqual({
    box: size,
    asked: ['yorv-asset://vault/a.png'],
    pictures: true,
  })
})

test.each([
  ['in a note', '<img src="/yorv-file:///v/a.jpg">'],
  [
    'behind a slide',
    '<p style="height: 9em; background: url(&quot;yorv-asset://vault/a.jpg&quot;) 0 / cover no-repeat">',
  ],
])('a photo %s stays a photo in the PDF, to the byte unless its camera was held upright', async (_place, html) => {
  const level = Buffer.from(photo)
  level[photo.indexOf('1201030001000000', 0, 'hex') + 8] = 1
  for (const body of [photo, level]) {
    const asset = async (): Promise<Asset> => ({ status: 200, contentType: 'image/jpeg', body })
    const pdf = Buffer.from(await desktop.pdf(html, { asset }))
    const count = (text: string) => pdf.toString('latin1').split(text).length - 1
    expect([count('/Subtype /Image'), count('/DCTDecode'), pdf.includes(body)]).toEqual([1, 1, body === level])
  }
})
