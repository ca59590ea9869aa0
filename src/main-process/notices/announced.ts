import { DAY_MS } from '#shared/paths/index.ts'

const KEY = 'announcedNotices'
/** Nothing is announced more than a day ahead. */
const KEPT_MS = 2 * DAY_MS

export interface Preferences {
  getPreference(key: string): string | null
  storePreference(key: string, value: string): Promise<void>
}

/** Remembers what the user has been told, also when the program starts again. */
export function createAnnounced({ getPreference, storePreference }: Preferences) {
  /** By their keys: when it was. */
  let times = new Map<string, number>()
  try {
    times = new Map(Object.entries(JSON.parse(getPreference(KEY) || '{}') as Record<string, number>))
  } catch (error) {
    console.warn('[Notifications] What was announced before is unknown:', error)
  }

  return {
    /** What a clock that was ahead announced too early comes again in time. */
    has: (key: string): boolean => Number(times.get(key)) <= Date.now(),
    add(key: string): void {
      const now = Date.now()
      times.set(key, now)
      for (const [other, time] of times) if (time > now || now - time > KEPT_MS) times.delete(other)
      storePreference(KEY, JSON.stringify(Object.fromEntries(times))).catch((error: unknown) =>
        console.warn('[Notifications] What was announced could not be stored:', error),
      )
    },
  }
}
