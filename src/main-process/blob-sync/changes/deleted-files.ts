import type { FileApi } from '#shared/files/index.ts'
import {
  daysBetween,
  fittingStem,
  localDateKey,
  takeFreeName,
  toAbsoluteVaultPath,
  unlessTaken,
} from '#shared/paths/index.ts'

const FOLDER = '/.yorv/sync-deleted'
const DAYS_KEPT = 7
/** Takes the file out of what the vault lists, indexes and syncs. */
const SUFFIX = '.deleted'

/**
 * Keeps files that other devices have deleted. Each day has a folder, which contains the files under their old paths.
 */
export function createDeletedFiles(fs: FileApi, vault: string, now = Date.now) {
  const root = toAbsoluteVaultPath(vault, FOLDER)
  const today = () => localDateKey(new Date(now()))

  /** The first file that was deleted from this path on that day has the number 1. */
  function placeOf(day: string, path: string, number: number) {
    const slash = path.lastIndexOf('/')
    const end = number === 1 ? SUFFIX : `.${number}${SUFFIX}`
    const folder = `${root}/${day}${path.slice(0, slash)}`
    return { folder, file: `${folder}/${fittingStem(path.slice(slash + 1), end)}${end}` }
  }
  const days = async () => ((await fs.exists(root)) ? (await fs.readdir(root)).map(({ name }) => name) : [])

  return {
    async keep(file: string, path: string): Promise<void> {
      const day = today()
      const first = placeOf(day, path, 1)
      await fs.mkdir(first.folder)
      await takeFreeName(
        first.file,
        (count) => placeOf(day, path, count + 1).file,
        (place) => unlessTaken(place, fs.renameNoReplace!(file, place)),
      )
    },

    async removeOld(): Promise<void> {
      for (const day of await days()) if (daysBetween(day, today()) > DAYS_KEPT) await fs.deleteFile(`${root}/${day}`)
    },

    /** Deletes the kept files at these paths, since protected notes must leave no readable text behind. */
    async forget(paths: readonly string[]): Promise<void> {
      for (const day of await days())
        for (const path of paths)
          for (let number = 1; ; number++) {
            const { file } = placeOf(day, path, number)
            if (!(await fs.exists(file))) break
            await fs.deleteFile(file)
          }
    },
  }
}
