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

/**
 * Returns the same text for all addresses of a page, without parts that only say where the reader came from. Returns
 * null for other texts.
 */
export function normalizeUrl(text: string): string | null {
  const given = text.trim()
  if (!URL.canParse(given)) return null
  const url = new URL(given)
  if (!/^https?:$/.test(url.protocol)) return null
  const video = parseVideoLink(given)
  if (video) return `${VIDEO_SITE}/watch?v=${encodeURIComponent(video.id)}`
  url.hash = ''
  const params = [...url.searchParams].filter(([name]) => !TRACKING.test(name))
  url.search = new URLSearchParams(params.sort(([one], [other]) => one.localeCompare(other))).toString()
  return url.href
}
