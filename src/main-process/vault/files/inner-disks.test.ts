import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTestDisk } from '#tests/test-disk.ts'
import {
  findAwayDisks,
  findInnerDisks,
  forgetDisk,
  giveUpInnerDisks,
  isDiskAway,
  keepInnerDisks,
  knowVault,
  moveInnerDisks,
  rememberDiskOf,
  takeFolderAsItIs,
} from './inner-disks.ts'
import { readMountTable } from './mounts.ts'
import { createLocalFileSystem } from './local-file-system.ts'

const files = createLocalFileSystem()
let vault: string
let place: string
let disk: ReturnType<typeof createTestDisk>

beforeEach(() => {
  knowVault(
    () => null,
    () => true,
  )
  vault = join(tempFolder(), 'My notes')
  place = join(vault, 'USB stick')
  disk = createTestDisk()
  disk.plugIn(place)
  writeFileSync(join(place, 'a.md'), 'a')
  findInnerDisks(vault)
})

const away = () => [findAwayDisks(vault), isDiskAway(join(place, 'Deep/a.md'))]

test('a disk that is taken out is missed until it is back, also after a restart', async () => {
  expect(away()).toEqual([[], false])
  disk.unplug(place)
  expect(away()).toEqual([[place], true])
  for (const path of [join(place, 'new.md'), join(place, 'Deep/new.md')])
    await expect(files.writeFile(path, 'words')).rejects.toThrow('not connected')
  await expect(files.mkdir(join(place, 'Deep'))).rejects.toThrow('not connected')
  // Some systems remove the folder, too.
  rmSync(place, { recursive: true })
  expect(away()).toEqual([[place], true])
  await expect(files.mkdir(place)).rejects.toThrow('not connected')
  mkdirSync(place)
  disk.plugIn(place)
  expect(away()).toEqual([[], false])
})

test('the empty folder of a whole vault takes no new notes while its disk is away', async () => {
  disk.unplug(place)
  mkdirSync(place, { recursive: true })
  disk.plugIn(place)
  findInnerDisks(place)
  disk.unplug(place)
  const other = join(tempFolder(), 'other.md')
  writeFileSync(other, '')
  for (const write of [
    () => files.writeFile(join(place, 'Daily/new.md'), 'words'),
    () => files.mkdir(place),
    () => files.copyFile(other, join(place, 'other.md')),
    () => files.rename(other, join(place, 'other.md')),
    () => files.renameNoReplace(other, join(place, 'other.md')),
  ])
    await expect(write()).rejects.toThrow('not connected')
  expect([findAwayDisks(place), readdirSync(place)]).toEqual([[], []])
  disk.plugIn(place)
  await files.writeFile(join(place, 'Daily/new.md'), 'words')
})

test('the folder of a whole vault does without its disk once it has the notes, or once the user chooses it', async () => {
  knowVault(
    () => place,
    (folder) => existsSync(join(folder, 'a.md')),
  )
  findInnerDisks(place)
  disk.unplug(place)
  takeFolderAsItIs(place)
  const isAway = () => isDiskAway(join(place, 'new.md'))
  expect(isAway()).toBe(true)
  writeFileSync(join(place, 'left by another program.md'), '')
  expect(isAway()).toBe(true)
  writeFileSync(join(place, 'a.md'), 'a')
  expect(isAway()).toBe(false)
  // From then on, its notes may go.
  rmSync(join(place, 'a.md'))
  expect(isAway()).toBe(false)

  rmSync(place, { recursive: true })
  disk.plugIn(place)
  findInnerDisks(place)
  disk.unplug(place)
  writeFileSync(join(place, 'first note of a new vault.md'), '')
  expect(isAway()).toBe(true)
  takeFolderAsItIs(place)
  expect(isAway()).toBe(false)
})

test.each([
  ['somebody else puts notes into it', () => cpSync(disk.files, place, { recursive: true, preserveTimestamps: true })],
  ['the user has deleted it', () => (rmSync(place, { recursive: true }), giveUpInnerDisks(place))],
])('the folder of a disk takes notes again when %s, and the old ones still count as there', async (_when, work) => {
  disk.unplug(place)
  work()
  expect(away()).toEqual([[place], false])
  await files.writeFile(join(place, 'new.md'), 'words')
  forgetDisk(place)
  expect(away()).toEqual([[], false])
})

test('a disk is known at the new place of its folder', () => {
  disk.unplug(place)
  const moved = `${vault} moved`
  renameSync(vault, moved)
  moveInnerDisks(vault, moved)
  expect([findAwayDisks(vault), findAwayDisks(moved)]).toEqual([[], [join(moved, 'USB stick')]])
})

test("the system's own list of mounts is understood", () => {
  keepInnerDisks(join(tempFolder(), 'disks.json'), readMountTable)
  expect(findInnerDisks('/dev')).toContain('/dev/shm')
})

test('a disk that was pulled out counts as away before it is unmounted', () => {
  const mount = (device: string) => `7 1 ${device} / ${place.replaceAll(' ', '\\040')} rw - vfat /dev/sdb1 rw\n`
  const store = join(tempFolder(), 'disks.json')
  keepInnerDisks(store, () => mount('0:7'))
  findInnerDisks(vault)
  keepInnerDisks(store, () => mount('4095:7'))
  expect(findAwayDisks(vault)).toEqual([place])
})

test('a link to a note on another disk is no deleted note while that disk is away', () => {
  const outside = join(tempFolder(), 'STICK')
  disk.unplug(place)
  disk.plugIn(outside)
  const link = join(vault, 'Link.md')
  symlinkSync(join(outside, 'a.md'), link)
  rememberDiskOf(link, vault)
  expect(isDiskAway(link)).toBe(false)
  disk.unplug(outside)
  expect([isDiskAway(link), isDiskAway(join(dirname(link), 'Other.md'))]).toEqual([true, false])
})

test('a vault on a disk that is taken out is not gone, and is there again once the disk is back', () => {
  const stick = join(tempFolder(), 'STICK')
  const onStick = join(stick, 'Notes')
  disk.unplug(place)
  mkdirSync(join(disk.files, 'Notes'))
  disk.plugIn(stick)
  findInnerDisks(onStick)
  const states = [isDiskAway(onStick)]
  disk.unplug(stick)
  // Most systems remove the folder of the disk, too.
  rmSync(stick, { recursive: true })
  states.push(isDiskAway(onStick))
  mkdirSync(stick)
  disk.plugIn(stick)
  // Somebody deletes it there.
  rmSync(onStick, { recursive: true })
  states.push(isDiskAway(onStick))
  expect(states).toEqual([false, true, false])
})
