import type { BrainstormCardInput, BrainstormNode } from '#shared/brainstorm/index.ts'
import { parseVideoLink, videoPlayerUrl } from '#shared/urls/index.ts'

const ADDRESS = /https?:\/\/[^\s<>"']+/gi
const START_TIME = /^(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s)?/

const withoutWww = (host: string) => host.replace(/^www\./, '')

/** Each web address of a text once. Marks behind it belong to the sentence. */
export function extractUrls(text: string): string[] {
  const found = text.match(ADDRESS) ?? []
  return [...new Set(found.map((address) => address.replace(/(?<![),.;!?])[),.;!?]+$/, '')))]
}

export const hasOtherWords = (text: string): boolean => /[\p{L}\p{N}]/u.test(text.replace(ADDRESS, ''))

/** Where a link card leads; undefined for all other cards. Some boards have the address in the card's text. */
export const linkAddressOf = ({ type, ref, text = '' }: BrainstormNode): string | undefined =>
  type === 'link' ? ref?.url || extractUrls(text)[0] : undefined

/** "90", "90s" and "1m30s" in seconds. */
function parseYoutubeStartTime(value: string | null): number | null {
  if (!value) return null
  if (/^\d+$/.test(value)) return Number(value)
  const [, hours = 0, minutes = 0, seconds = 0] = START_TIME.exec(value) ?? []
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) || null
}

function parseYouTubeUrl(address: string): { id: string; start: number | null } | null {
  const id = parseVideoLink(address)?.id
  if (!id || !/^[\w-]{6,}$/.test(id)) return null
  const { searchParams } = new URL(address)
  return { id, start: parseYoutubeStartTime(searchParams.get('t') || searchParams.get('start')) }
}

/** The page that shows only the video; null for every other address. */
export function youtubeEmbedUrl(address: string): string | null {
  const video = parseYouTubeUrl(address)
  if (!video) return null
  const start = video.start ? `&start=${video.start}` : ''
  return videoPlayerUrl(video.id) + start
}

export function linkCardTitle(address: string): string {
  if (!URL.canParse(address)) return address
  if (parseYouTubeUrl(address)) return 'YouTube video'
  return withoutWww(new URL(address).hostname) || address
}

export function linkNodeFromUrl(url: string, x: number, y: number): BrainstormCardInput {
  const size = parseYouTubeUrl(url) ? { width: 560, height: 360 } : { width: 520, height: 340 }
  return { type: 'link', title: linkCardTitle(url), ref: { url }, x, y, ...size }
}
