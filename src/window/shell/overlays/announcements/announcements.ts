import { APP_VERSION } from '#core/app-version.ts'
import { DAY_MS } from '#shared/paths/index.ts'

export interface Announcement {
  id: string
  title: string
  /** Markdown. */
  body: string
  cta?: { label: string; url: string }
  image?: string
  /** "urgent" highlights it. */
  priority?: string
  publishedAt?: string
  expiresAt?: string
  /** The range of versions that show the announcement, including both ends. */
  minVersion?: string
  maxVersion?: string
}

const OPTIONAL_TEXTS = ['body', 'image', 'priority', 'publishedAt', 'expiresAt', 'minVersion', 'maxVersion'] as const

const isText = (value: unknown) => typeof value === 'string'
const isAbsent = (value: unknown) => value === undefined || value === null

function isAnnouncement(item: unknown): item is Announcement {
  if (typeof item !== 'object' || item === null) return false
  const { id, title, cta, ...more } = item as Record<keyof Announcement, unknown>
  const { label, url } = (cta ?? {}) as Record<string, unknown>
  return (
    [id, title].every(isText) &&
    (isAbsent(cta) || (isText(label) && isText(url))) &&
    OPTIONAL_TEXTS.every((name) => isAbsent(more[name]) || isText(more[name]))
  )
}

/** The build sets the address of the feed. Without one, no request is made. */
const FEED = import.meta.env?.VITE_ANNOUNCEMENTS_URL as string | undefined
const LIFETIME = DAY_MS

/** Reads the announcements from the feed, and caches them for a day. */
export function createAnnouncementFeed(feed = FEED, get: typeof fetch = (...args) => fetch(...args), now = Date.now) {
  let known: Announcement[] = []
  let fetchedAt = 0
  /** Returns the cached list if the request fails. */
  return async function fetchAnnouncements(force = false): Promise<Announcement[]> {
    if (!feed) return known
    if (!force && known.length && now() - fetchedAt < LIFETIME) return known
    try {
      const answer = await get(feed, { cache: 'no-store' })
      if (answer.ok) {
        const { announcements } = (await answer.json()) as { announcements?: unknown }
        const items: unknown[] = Array.isArray(announcements) ? announcements : []
        known = items.filter(isAnnouncement)
        if (known.length < items.length) console.warn('[Announcements] Left out those that are damaged')
        fetchedAt = now()
      } else console.warn('[Announcements] Failed to fetch:', answer.status)
    } catch (error) {
      console.warn('[Announcements] Fetch error:', error)
    }
    return known
  }
}

const fetchAnnouncements = createAnnouncementFeed()

export function compareDottedVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((version) => version.split('.').map((part) => Number.parseInt(part, 10) || 0)) as [
    number[],
    number[],
  ]
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0)
    if (difference) return difference < 0 ? -1 : 1
  }
  return 0
}

export function filterAnnouncements(
  all: readonly Announcement[],
  dismissed: readonly string[],
  appVersion: string,
): Announcement[] {
  const version = appVersion.split('-')[0]!
  return all.filter(
    ({ id, expiresAt, minVersion, maxVersion }) =>
      !dismissed.includes(id) &&
      !(expiresAt && Date.parse(expiresAt) < Date.now()) &&
      !(minVersion && compareDottedVersions(version, minVersion) < 0) &&
      !(maxVersion && compareDottedVersions(version, maxVersion) > 0),
  )
}

export function parseDismissed(text: string, when = ''): string[] {
  try {
    const ids: unknown = JSON.parse(text || '[]')
    if (Array.isArray(ids)) return ids.filter((id) => typeof id === 'string')
    throw new TypeError('Not a list')
  } catch (error) {
    console.warn(`[App] dismissedAnnouncements JSON corrupt${when}; resetting:`, error)
    return []
  }
}

export const visibleAnnouncements = async (dismissed: string): Promise<Announcement[]> =>
  filterAnnouncements(await fetchAnnouncements(true), parseDismissed(dismissed), APP_VERSION)
