import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CalendarEvent } from '#shared/channels/index.ts'
import { createLocalFileSystem } from '../../vault/files/index.ts'
import { buildCalendarSnapshot, parseCalendarSnapshot, type CalendarSnapshot } from './calendar-snapshot.ts'
import { calendarEventsCache, type CalendarEventsCache } from './events-cache.ts'

export type CalendarFiles = ReturnType<typeof createCalendarFiles>

/** What is kept of the calendar between two answers of it: today for the assistant, the days around for the screens. */
export function createCalendarFiles(dataFolder: string) {
  const files = createLocalFileSystem()
  const snapshotFile = join(dataFolder, 'calendar-snapshot.json')
  const cacheFile = join(dataFolder, 'calendar-cache.json')
  const read = (file: string) => files.readFile(file).catch(() => '')

  /** Everything that changes the cache, one after another. */
  let writes: Promise<unknown> = Promise.resolve()
  const afterWrites = (work: () => Promise<void>): Promise<void> => {
    const done = writes.then(work)
    writes = done.catch((error) => console.error('[Calendar] Could not write the events cache:', error))
    return done
  }

  return {
    writeCalendarSnapshot: (events: readonly CalendarEvent[]): Promise<void> =>
      files.writeFile(snapshotFile, JSON.stringify(buildCalendarSnapshot(events), null, 2)),
    deleteCalendarSnapshot: (): Promise<void> => rm(snapshotFile, { force: true }),
    readCalendarSnapshot: async (): Promise<CalendarSnapshot | null> => parseCalendarSnapshot(await read(snapshotFile)),

    /** With all changes so far. */
    async readCalendarEventsCache(): Promise<CalendarEventsCache> {
      await writes
      return calendarEventsCache.parse(await read(cacheFile))
    },
    updateCalendarEventsCache(transform: (cache: CalendarEventsCache) => CalendarEventsCache): void {
      afterWrites(async () => {
        const cache = transform(calendarEventsCache.parse(await read(cacheFile)))
        await files.writeFile(cacheFile, JSON.stringify(cache))
      }).catch(() => {})
    },
    deleteCalendarEventsCache: (): Promise<void> => afterWrites(() => rm(cacheFile, { force: true })),
    /** For the end of the program. */
    finishWrites: () => writes,
  }
}
