import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CalendarEvent } from '#shared/channels/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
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

  /** For all that reads or changes the cache. */
  const inTurn = createSerialQueue()

  return {
    writeCalendarSnapshot: (events: readonly CalendarEvent[]): Promise<void> =>
      files.writeFile(snapshotFile, JSON.stringify(buildCalendarSnapshot(events), null, 2)),
    deleteCalendarSnapshot: (): Promise<void> => rm(snapshotFile, { force: true }),
    readCalendarSnapshot: async (): Promise<CalendarSnapshot | null> => parseCalendarSnapshot(await read(snapshotFile)),

    /** With all changes so far. */
    readCalendarEventsCache: (): Promise<CalendarEventsCache> =>
      inTurn(async () => calendarEventsCache.parse(await read(cacheFile))),
    updateCalendarEventsCache(transform: (cache: CalendarEventsCache) => CalendarEventsCache): void {
      inTurn(async () => {
        const cache = transform(calendarEventsCache.parse(await read(cacheFile)))
        await files.writeFile(cacheFile, JSON.stringify(cache))
      }).catch((error) => console.error('[Calendar] Could not write the events cache:', error))
    },
    deleteCalendarEventsCache: (): Promise<void> => inTurn(() => rm(cacheFile, { force: true })),
    /** For the end of the program. */
    finishWrites: () => inTurn(() => {}),
  }
}
