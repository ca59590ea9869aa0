import { decodeHTML } from 'entities'
import type { UrlMetadata } from '#shared/channels/assistant.ts'
import { parseVideoLink, VIDEO_SITE } from '#shared/urls/index.ts'

const TIMEOUT = 2500
const LARGEST_PAGE = 128_000

export interface FetchOptions {
  fetchImpl?: (url: string, init: RequestInit) => Promise<Response>
  timeoutMs?: number
}

const MEDIA_TYPES: [type: string, rule: RegExp][] = [
  ['image', /\.(?:avif|gif|jpe?g|png|webp)(?:[?#]|$)/i],
  ['audio', /\.(?:aac|aiff|flac|m4a|mp3|ogg|opus|wav)(?:[?#]|$)/i],
  ['pdf', /\.pdf(?:[?#]|$)/i],
]

/** In bytes. Browsers look no further for a page's own statement of its charset, either. */
const CHARSET_WITHIN = 1024
const CHARSET = /charset\s*=\s*["']?([\w-]+)/i

/** Decodes a page as the server or the page itself says. Older ones are often not in UTF-8. */
function decodePage(bytes: Buffer, contentType: string | null): string {
  const [tag = ''] = /<meta\b[^>]*charset[^>]*>/i.exec(bytes.toString('latin1', 0, CHARSET_WITHIN)) ?? []
  const [, charset = 'utf-8'] = CHARSET.exec(contentType ?? '') ?? CHARSET.exec(tag) ?? []
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return bytes.toString('utf8')
  }
}

/** The start of the body as text. */
async function readCappedResponseText(response: Response, cap = LARGEST_PAGE): Promise<string> {
  if (!response.body) return response.text()
  const chunks: Uint8Array[] = []
  const reader = response.body.getReader()
  for (let length = 0; length < cap;) {
    const { done, value } = await reader.read()
    if (done) break
    chunks.push(value)
    length += value.length
  }
  await reader.cancel().catch(() => {})
  return decodePage(Buffer.concat(chunks).subarray(0, cap), response.headers.get('content-type'))
}

const decodeText = (text: string) => decodeHTML(text).replace(/\s+/g, ' ').trim()

const ATTRIBUTE = /([^\s"'=<>/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'))?/g

function attributesOf(tag: string): Map<string, string> {
  const quoted = [...tag.matchAll(ATTRIBUTE)].flatMap(([, name, double, single]) => {
    const value = double ?? single
    return value === undefined ? [] : [[name!.toLowerCase(), decodeText(value)] as const]
  })
  return new Map(quoted)
}

const tagsOf = (html: string, name: string) =>
  [...html.matchAll(new RegExp(`<${name}\\b([^>]*)>`, 'gi'))].map(([, attributes]) => attributesOf(attributes!))

function titleElement(html: string): string | undefined {
  const open = /<title(?:\s[^>]*)?>/i.exec(html)
  if (!open) return undefined
  const rest = html.slice(open.index + open[0].length)
  const end = rest.search(/<\/title/i)
  return end < 0 ? undefined : decodeText(rest.slice(0, end))
}

function isIcon(rel = ''): boolean {
  return rel
    .toLowerCase()
    .split(' ')
    .some((word) => ['icon', 'apple-touch-icon', 'mask-icon'].includes(word))
}

function readPage(text: string, url: string): Partial<UrlMetadata> {
  // Without the unfinished end, or each tag that opens there would be searched for its end through all the rest.
  const html = text.slice(0, text.lastIndexOf('>') + 1)
  const metas = tagsOf(html, 'meta')
  const meta = (...keys: string[]) =>
    metas
      .find((tag) => keys.includes((tag.get('property') ?? tag.get('name') ?? '').toLowerCase()) && tag.get('content'))
      ?.get('content')
  const absolute = (address?: string) =>
    address && URL.canParse(address, url) ? new URL(address, url).href : undefined
  const icon = tagsOf(html, 'link').find((tag) => tag.get('href') && isIcon(tag.get('rel')))
  return {
    title: meta('og:title', 'twitter:title') || titleElement(html),
    description: meta('og:description', 'twitter:description', 'description'),
    imageUrl: absolute(meta('og:image', 'og:image:url', 'og:image:secure_url', 'twitter:image', 'twitter:image:src')),
    faviconUrl: absolute(icon?.get('href')),
  }
}

/**
 * Decides as the browser does for a page of another origin. If there are several policies, all of them must allow it.
 */
function forbidsFrames(headers: Headers): boolean {
  const ancestors = (headers.get('content-security-policy') ?? '')
    .split(/[;,]/)
    .map((rule) => rule.trim().toLowerCase().split(/\s+/))
    .filter(([name]) => name === 'frame-ancestors')
  // With such a rule the older header doesn't count.
  if (ancestors.length) return !ancestors.every((rule) => rule.includes('*') || rule.includes('http:'))
  return /\b(?:deny|sameorigin)\b/i.test(headers.get('x-frame-options') ?? '')
}

/** The base with what the page says about itself. Never fails. */
async function fetchHtmlMetadata(
  url: string,
  given: UrlMetadata,
  { fetchImpl, timeoutMs = TIMEOUT }: FetchOptions,
): Promise<UrlMetadata> {
  if (!fetchImpl || given.mediaType) return given
  let base = given
  try {
    const response = await fetchImpl(url, {
      headers: { Accept: 'text/html,application/xhtml+xml' },
      signal: AbortSignal.timeout(timeoutMs),
    })
    if (forbidsFrames(response.headers)) base = { ...given, forbidsFrames: true }
    const type = response.headers.get('content-type')
    if (!response.ok || (type && !/text\/html|application\/xhtml/.test(type))) {
      await response.body?.cancel()
      return base
    }
    const found = Object.entries(readPage(await readCappedResponseText(response), url)).filter(([, value]) => value)
    return { ...base, ...Object.fromEntries(found) }
  } catch {
    return base
  }
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : null)

async function fetchVideoMetadata(
  url: string,
  base: UrlMetadata,
  { fetchImpl, timeoutMs = TIMEOUT }: FetchOptions,
): Promise<UrlMetadata> {
  if (!fetchImpl) return base
  try {
    const response = await fetchImpl(`${VIDEO_SITE}/oembed?url=${encodeURIComponent(url)}&format=json`, {
      signal: AbortSignal.timeout(timeoutMs),
    })
    if (!response.ok) return base
    const answer = JSON.parse(await readCappedResponseText(response))
    return {
      ...base,
      title: textOf(answer.title),
      mediaProvider: textOf(answer.provider_name)?.toLowerCase() ?? 'youtube',
      imageUrl: textOf(answer.thumbnail_url),
    }
  } catch {
    return base
  }
}

/** What can be said of a link, with the network's help or without. Never fails. */
export async function fetchUrlMetadata(url: string, options: FetchOptions = {}): Promise<UrlMetadata> {
  const { origin, hostname, protocol } = new URL(url)
  const base: UrlMetadata = {
    title: null,
    description: null,
    domain: hostname.replace(/^www\./, ''),
    imageUrl: null,
    faviconUrl: /^https?:$/.test(protocol) ? `${origin}/favicon.ico` : null,
    mediaProvider: null,
    mediaId: null,
    mediaType: MEDIA_TYPES.find(([, rule]) => rule.test(url))?.[0] ?? null,
  }
  const video = parseVideoLink(url)
  return video
    ? fetchVideoMetadata(
        url,
        { ...base, mediaProvider: video.provider, mediaId: video.id, mediaType: 'video' },
        options,
      )
    : fetchHtmlMetadata(url, base, options)
}
