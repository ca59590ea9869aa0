const TRACKING = /^(?:utm_.*|fbclid|gclid|gbraid|mc_cid|mc_eid|msclkid|wbraid)$/i

const SHORT_VIDEO_HOST = 'youtu.be'
const VIDEO_HOSTS = new Set(['youtube.com', 'm.youtube.com', 'music.youtube.com'])
export const VIDEO_SITE = 'https://www.youtube.com'

export function parseVideoLink(url: string): { id: string; provider: 'youtube' } | null {
  if (!URL.canParse(url)) return null
  const { hostname, pathname, searchParams } = new URL(url)
  const host = hostname.toLowerCase().replace(/^www\./, '')
  const [first, second] = pathname.split('/').filter(Boolean)
  let id: string | null | undefined
  if (host === SHORT_VIDEO_HOST) id = first
  else if (VIDEO_HOSTS.has(host)) {
    id = searchParams.get('v') || (['shorts', 'embed', 'live'].includes(first ?? '') ? second : null)
  }
  return id ? { id, provider: 'youtube' } : null
}

/** The page that shows only the video. */
export const videoPlayerUrl = (id: string): string =>
  `${VIDEO_SITE}/embed/${encodeURIComponent(id)}?rel=0&modestbranding=1`

/** Returns null for a text that is no web address. */
function parseWebAddress(text: string): URL | null {
  const given = text.trim()
  // The parser would also accept a sentence that begins with an address, and join several lines.
  if (/\s/.test(given) || !URL.canParse(given)) return null
  const url = new URL(given)
  return /^https?:$/.test(url.protocol) ? url : null
}

/**
 * Returns the same text for all addresses of a page, without parts that only say where the reader came from. Returns
 * null for other texts.
 */
export function normalizeUrl(text: string): string | null {
  const url = parseWebAddress(text)
  if (!url) return null
  const video = parseVideoLink(url.href)
  if (video) return `${VIDEO_SITE}/watch?v=${encodeURIComponent(video.id)}`
  url.hash = ''
  const params = [...url.searchParams].filter(([name]) => !TRACKING.test(name))
  url.search = new URLSearchParams(params.sort(([one], [other]) => one.localeCompare(other))).toString()
  return url.href
}

/**
 * Returns a web address without parameters that only say where the reader came from. It still leads to the same place
 * in the page or video. Returns null for other texts.
 */
export function withoutTracking(text: string): string | null {
  const url = parseWebAddress(text)
  if (!url) return null
  const video = parseVideoLink(url.href)
  // The other parameters keep their order and spelling, since some pages refuse any other.
  const params = url.search
    .slice(1)
    .split('&')
    .filter((param) => !TRACKING.test(param.replace(/=.*/, '')) && !(video && /^v=|^$/.test(param)))
  if (video) return [`${VIDEO_SITE}/watch?v=${encodeURIComponent(video.id)}`, ...params].join('&')
  url.search = params.join('&')
  return url.href
}
