import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { keepInnerDisks } from '#main/vault/files/index.ts'
import { tempFolder } from './temp-folder.ts'

/** A disk that can be plugged in at a folder. The program takes it for a real one, until the next disk is made. */
export function createTestDisk() {
  const folder = tempFolder()
  const [files, hidden] = [join(folder, 'files'), join(folder, 'hidden')]
  mkdirSync(files)
  let mounts = ''
  const store = join(folder, 'disks.json')
  /** The program knows only what it has stored. */
  const startAgain = () => keepInnerDisks(store, () => mounts)
  /** Of a real disk's place, the time of change stays the same. Here the program learns the one that the place has now. */
  function settle(place: string): void {
    const { ctimeMs } = statSync(place)
    const known = JSON.parse(readFileSync(store, 'utf8')) as Record<string, number>
    writeFileSync(store, JSON.stringify({ ...known, [place]: ctimeMs }))
    startAgain()
    const later = join(folder, 'later')
    do writeFileSync(later, '')
    while (statSync(later).ctimeMs <= ctimeMs)
  }
  startAgain()
  return {
    /** Where its files are while it is unplugged. */
    files,
    /** What the place holds is hidden meanwhile. */
    plugIn(place: string): void {
      mkdirSync(place, { recursive: true })
      renameSync(place, hidden)
      renameSync(files, place)
      mounts = `7 1 0:7 / ${place.replaceAll(' ', '\\040')} rw - vfat /dev/sdb1 rw\n`
    },
    unplug(place: string): void {
      renameSync(place, files)
      renameSync(hidden, place)
      mounts = ''
      settle(place)
    },
  }
}
