import { lookup } from 'node:dns/promises'
import { request as requestHttp, type IncomingMessage } from 'node:http'
import { request as requestHttps } from 'node:https'
import { BlockList, isIP } from 'node:net'
import { Readable } from 'node:stream'
import { createBrotliDecompress, createUnzip } from 'node:zlib'

const DNS_TIMEOUT = 1200
/** Many sites, such as encyclopedias, refuse programs that don't say who they are. */
const USER_AGENT = 'Mozilla/5.0 (compatible; Yorv)'
const MOST_REQUESTS = 4

const privateAddresses = new BlockList()
/** The public addresses of IPv6. All others are local, reserved or lead through a tunnel. */
const publicAddresses = new BlockList()
/** The public ranges that hold IPv4 addresses: as the system writes them, and as a network without IPv4 does. */
const MAPPED = '::ffff:'
const TRANSLATED = '64:ff9b::'

for (const [address, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  privateAddresses.addSubnet(address, prefix, 'ipv4')
  for (const range of [MAPPED, TRANSLATED]) privateAddresses.addSubnet(range + address, 96 + prefix, 'ipv6')
}
// Tunnels, whose addresses hold others.
privateAddresses.addSubnet('2001::', 23, 'ipv6')
privateAddresses.addSubnet('2002::', 16, 'ipv6')

publicAddresses.addSubnet('2000::', 3, 'ipv6')
for (const range of [MAPPED, TRANSLATED]) publicAddresses.addSubnet(`${range}0.0.0.0`, 96, 'ipv6')

function isPrivateAddress(address: string): boolean {
  if (isIP(address) === 4) return privateAddresses.check(address, 'ipv4')
  return !publicAddresses.check(address, 'ipv6') || privateAddresses.check(address, 'ipv6')
}

export interface Address {
  address: string
  family: number
}
export type Resolve = (host: string) => Promise<Address[]>
/** Sends one request to the address given, without following redirects. */
export type Send = (url: URL, to: Address, init: RequestInit) => Promise<Response>

async function resolveInTime(host: string, resolve: Resolve): Promise<Address[]> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_resolve, reject) => {
    const error = Object.assign(new Error('URL metadata DNS lookup timed out'), { code: 'ETIMEOUT' })
    timer = setTimeout(() => reject(error), DNS_TIMEOUT).unref()
  })
  return Promise.race([resolve(host), late]).finally(() => clearTimeout(timer))
}

const lookupAll: Resolve = (host) => lookup(host, { all: true })

/**
 * Throws unless the address is on the public internet. Returns the checked IP address, so that the request uses no
 * other one.
 */
export async function assertPublicUrlTarget(url: string | URL, resolve: Resolve = lookupAll): Promise<Address> {
  const { protocol, username, password, hostname } = new URL(url)
  if (!/^https?:$/.test(protocol) || username || password) throw new Error('URL metadata target is not allowed')
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase()
  if (/(?:^|\.)localhost\.?$|\.local\.?$/.test(host)) throw new Error('URL metadata target is not public')
  const family = isIP(host)
  const addresses = family ? [{ address: host, family }] : await resolveInTime(host, resolve)
  const [first] = addresses
  if (!first || addresses.some(({ address }) => isPrivateAddress(address))) {
    throw new Error('URL metadata target resolved to a private address')
  }
  return first
}

function decoded(response: IncomingMessage): Readable {
  const encoding = response.headers['content-encoding']
  if (encoding === 'br') return response.pipe(createBrotliDecompress())
  return encoding === 'gzip' || encoding === 'deflate' ? response.pipe(createUnzip()) : response
}

export const sendRequest: Send = (url, to, { headers, signal }) =>
  new Promise((resolve, reject) => {
    const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
      headers: { 'user-agent': USER_AGENT, ...Object.fromEntries(new Headers(headers)) },
      signal: signal ?? undefined,
      agent: false,
      lookup: (_host, options, callback) =>
        options.all ? callback(null, [to]) : callback(null, to.address, to.family),
    })
    request.on('error', reject)
    request.on('response', (response) => {
      const status = response.statusCode ?? 0
      const hasBody = status >= 200 && ![204, 205, 304].includes(status)
      const headers = new Headers()
      for (const [name, value] of Object.entries(response.headers)) headers.set(name, String(value))
      const body = decoded(response)
      // Ended early or aborted, either of the two may fail after everybody has left.
      response.on('error', (error) => body.destroy(error))
      body.on('error', () => response.destroy())
      if (!hasBody) response.resume()
      resolve(new Response(hasBody ? (Readable.toWeb(body) as ReadableStream) : null, { status, headers }))
    })
    request.end()
  })

/** Fetches a page of the public internet; each redirect is checked like the first address. */
export const createPublicFetch =
  (resolve: Resolve = lookupAll, send: Send = sendRequest) =>
  async (url: string, init: RequestInit = {}): Promise<Response> => {
    let current = new URL(url)
    for (let count = 0; count < MOST_REQUESTS; count++) {
      const address = await assertPublicUrlTarget(current, resolve)
      const response = await send(current, address, init)
      const location = response.headers.get('location')
      if (response.status < 300 || response.status >= 400 || !location) return response
      await response.body?.cancel().catch(() => {})
      current = new URL(location, current)
    }
    throw new Error('URL metadata redirect limit exceeded')
  }

export const fetchPublicUrl = createPublicFetch()
