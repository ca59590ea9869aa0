import { createServer } from 'node:http'
import { type AddressInfo, isIP } from 'node:net'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { normalizeUrl, withoutTracking } from '#shared/urls/index.ts'
import { assertPublicUrlTarget, createPublicFetch, sendRequest, type Send } from './public-fetch.ts'
import { fetchUrlMetadata } from './url-metadata.ts'

const video = 'https://www.youtube.com/watch?v=abc'

test.each([
  ['HTTPS://Example.ORG:443/a?b=2&utm_source=x&a=1&FBCLID=3#top', 'https://example.org/a?a=1&b=2'],
  ['https://youtu.be/abc?t=5', video],
  ['https://m.youtube.com/watch?list=x&v=abc', video],
  ['https://www.youtube.com/shorts/abc', video],
  ['ftp://example.org/', null],
  ['words', null],
])('%s is %s', (given, normal) => {
  expect(normalizeUrl(given)).toBe(normal)
})

test.each([
  ['https://youtu.be/abc?t=5', `${video}&t=5`],
  ['https://m.youtube.com/watch?list=x&v=abc&utm_source=y', `${video}&list=x`],
  ['https://youtu.be/abc', video],
  ['https://example.org/?flag&fbclid=1#/room', 'https://example.org/?flag#/room'],
])('%s leads to the same place as %s', (given, clean) => {
  expect(withoutTracking(given)).toBe(clean)
})

const ADDRESSES: Record<string, string[]> = {
  'half.example': ['93.184.215.14', '10.0.0.1'],
  'link.example': ['fe80::1%eth0'],
}
const resolve = async (host: string) =>
  (ADDRESSES[host] ?? ['93.184.215.14']).map((address) => ({ address, family: isIP(address) }))

test.each([
  ['http://me@example.org/', 'not allowed'],
  ['ftp://example.org/', 'not allowed'],
  ['http://localhost/', 'not public'],
  ['http://printer.local/', 'not public'],
  ['http://127.1/', 'private address'],
  ['http://100.64.3.1/', 'private address'],
  ['http://169.254.1.1/', 'private address'],
  ...[
    '::',
    '::1',
    '::127.0.0.1',
    '::ffff:127.0.0.1',
    '::ffff:0:127.0.0.1',
    '64:ff9b::7f00:1',
    '64:ff9b::10.0.0.1',
    '64:ff9b:1::7f00:1',
    '100::1',
    '2001::1',
    '2002:7f00:1::',
    'fd00::1',
    'febf::1',
    'fec0::1',
    'ff02::1',
  ].map((address) => [`http://[${address}]/`, 'private address']),
  ['http://half.example/', 'private address'],
  ['http://link.example/', 'private address'],
])('%s is refused', async (url, reason) => {
  await expect(assertPublicUrlTarget(url, resolve)).rejects.toThrow(reason)
})

test.each(['2606:4700::1111', '2a00:1450:4001::1', '64:ff9b::93.184.215.14', '::ffff:93.184.215.14'])(
  '%s is public',
  async (address) => {
    expect(await assertPublicUrlTarget(`http://[${address}]/`)).toMatchObject({ family: 6 })
  },
)

const redirecting =
  (to: (from: URL) => string | null): Send =>
  async (url) => {
    const location = to(url)
    return location ? new Response(null, { status: 302, headers: { location } }) : new Response('here')
  }

test('three redirects are followed, a fourth and one to a private address are not', async () => {
  const countdown = createPublicFetch(
    resolve,
    redirecting(({ pathname }) => (pathname === '/0' ? null : `/${Number(pathname.slice(1)) - 1}`)),
  )
  expect(await (await countdown('http://example.org/3')).text()).toBe('here')
  await expect(countdown('http://example.org/4')).rejects.toThrow('redirect limit')
  const inward = createPublicFetch(
    resolve,
    redirecting(() => 'http://192.168.1.1/'),
  )
  await expect(inward('http://example.org/')).rejects.toThrow('private address')
  expect(await fetchUrlMetadata('http://example.org/', { fetchImpl: inward })).toMatchObject({
    title: null,
    domain: 'example.org',
  })
})

test('a request goes to the checked address, whatever the name means by then', async () => {
  const server = createServer(({ headers }, response) => {
    response.setHeader('content-encoding', 'gzip').end(gzipSync(`for ${headers.host} by ${headers['user-agent']}`))
  })
  await new Promise<void>((ready) => void server.listen(0, '127.0.0.1', ready))
  const { port } = server.address() as AddressInfo
  const response = await sendRequest(
    new URL(`http://nowhere.invalid:${port}/`),
    { address: '127.0.0.1', family: 4 },
    {},
  )
  expect(await response.text()).toMatch(`for nowhere.invalid:${port} by Mozilla`)
  server.close()
})

const page = (html: string | Buffer<ArrayBuffer>, type = 'text/html') => ({
  fetchImpl: async () => new Response(html, { headers: { 'content-type': type } }),
})

test('a page tells its title, picture and icon, as far as it is read', async () => {
  const html = `
    <title>Element</title>
    <meta name="twitter:title" content="First &amp; best">
    <meta property="og:title" content="Second">
    <meta property='og:image' content='/a.png'>
    <link rel="stylesheet" href="/x.css"><link rel="shortcut icon" href="i.ico">
    ${' '.repeat(128_000)}<meta name="description" content="too late">`
  expect(await fetchUrlMetadata('https://www.example.org/b/c', page(html))).toEqual({
    title: 'First & best',
    description: null,
    domain: 'example.org',
    imageUrl: 'https://www.example.org/a.png',
    faviconUrl: 'https://www.example.org/b/i.ico',
    mediaProvider: null,
    mediaId: null,
    mediaType: null,
  })
  expect(await fetchUrlMetadata('https://a.org/', page('<title>Only\n this</title>'))).toMatchObject({
    title: 'Only this',
  })
  for (const [text, type] of [
    ['<title>Caf\xe9 &#8211; Anna&rsquo;s blog</title>', 'text/html; charset=ISO-8859-1'],
    ['<meta charset="windows-1252"><title>Caf\xe9 &ndash; Anna&#x2019;s blog</title>', 'text/html'],
  ])
    expect(await fetchUrlMetadata('https://a.org/', page(Buffer.from(text!, 'latin1'), type))).toMatchObject({
      title: 'Café – Anna’s blog',
    })
  expect(await fetchUrlMetadata('https://a.org/', page(html, 'image/png'))).toMatchObject({ title: null })
})

test.each<[headers: Record<string, string>, forbids: true | undefined]>([
  [{}, undefined],
  [{ 'x-frame-options': 'SAMEORIGIN' }, true],
  [{ 'x-frame-options': 'allow-from https://a.org' }, undefined],
  [{ 'content-security-policy': "default-src 'self'; frame-ancestors 'self' https://b.org" }, true],
  [{ 'content-security-policy': 'frame-ancestors *', 'x-frame-options': 'DENY' }, undefined],
  [{ 'content-security-policy': "frame-ancestors *, frame-ancestors 'none'" }, true],
])('a page with the headers %j forbids frames: %s', async (headers, forbids) => {
  for (const status of [200, 403]) {
    const fetchImpl = async () => new Response('<title>A</title>', { status, headers })
    expect((await fetchUrlMetadata('https://a.org/', { fetchImpl })).forbidsFrames).toBe(forbids)
  }
})

test('a broken page holds nobody up, pictures are not fetched, videos are known without a network', async () => {
  const began = performance.now()
  for (const broken of [
    '<meta '.repeat(20_000),
    `<meta ${'a'.repeat(120_000)}>`,
    `<title>${'<title '.repeat(17_000)}`,
  ]) {
    await fetchUrlMetadata('https://a.org/', page(broken))
  }
  expect(performance.now() - began).toBeLessThan(10_000)
  const offline = { fetchImpl: () => Promise.reject(new Error('offline')) }
  expect(await fetchUrlMetadata('https://a.org/b.PNG?x', offline)).toMatchObject({
    mediaType: 'image',
    faviconUrl: 'https://a.org/favicon.ico',
  })
  expect(await fetchUrlMetadata(video, offline)).toMatchObject({ mediaType: 'video', mediaId: 'abc', title: null })
})
