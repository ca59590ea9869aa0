import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { isAtOrBelow, isBelow } from '#shared/paths/index.ts'
import { parseMounts, readMountTable } from './mounts.ts'
import { resolvePathAliases } from './path-aliases.ts'

// A vault or a folder in it may be a disk of its own, such as a USB stick, a network drive or an encrypted folder. While it
// is away, the folder is empty or missing, as if somebody had deleted all its notes. So the folders on which disks were
// mounted are remembered, also over a restart.

const BLOCK_DEVICES = '/sys/dev/block'

/** In place of the time, once the user has deleted a disk's folder. */
const GIVEN_UP = 0

/** The time at which each folder was found to be a disk, in milliseconds. */
let known = new Map<string, number>()
/** Those of them that were disks when last asked. */
const present = new Set<string>()
let store = (): void => {}
let readMounts = readMountTable
let getVaultPath = (): string | null => null
let hasNotes = (_vault: string): boolean => true

function readKnown(file: string): typeof known {
  if (!existsSync(file)) return new Map()
  try {
    return new Map(Object.entries(JSON.parse(readFileSync(file, 'utf8')) as Record<string, number>))
  } catch (error) {
    console.error('[disks] The list of disks in vaults could not be read:', error)
    return new Map()
  }
}

/** From now on, the disks are stored in this file. Tests have mounts of their own. */
export function keepInnerDisks(file: string, read = readMounts): void {
  readMounts = read
  present.clear()
  known = readKnown(file)
  store = () => {
    writeFileSync(`${file}.new`, JSON.stringify(Object.fromEntries(known)), { flush: true })
    renameSync(`${file}.new`, file)
  }
}

/** `holdsNotes` tells whether the vault's folder has its notes. It is asked only while the vault's disk is away. */
export function knowVault(getPath: () => string | null, holdsNotes: (vault: string) => boolean): void {
  getVaultPath = getPath
  hasNotes = holdsNotes
}

/** A disk that was pulled out stays mounted until somebody unmounts it, and its folders may look empty. */
const isPluggedIn = (device: string) =>
  device.startsWith('0:') || existsSync(`${BLOCK_DEVICES}/${device}`) || !existsSync(BLOCK_DEVICES)

/**
 * Each folder is returned once. A network drive that is mounted when somebody looks at it has a second mount at its
 * place, which always stays.
 */
function mountedFolders(): string[] {
  const mounts = parseMounts(readMounts()).filter(({ device }) => isPluggedIn(device))
  return [...new Set(mounts.map(({ place }) => place))]
}

function remember(disks: readonly string[]): void {
  const added = disks.filter((disk) => !present.has(disk))
  if (added.length === 0) return
  for (const disk of added) known.set(disk, Date.now())
  try {
    store()
    for (const disk of added) present.add(disk)
  } catch (error) {
    // The next call tries again.
    console.error('[disks] The list of disks in vaults could not be stored:', error)
  }
}

/** Below a home folder, containers and other programs mount much that nobody takes for notes. */
const isHidden = (path: string) => /\/\.(?!yorv(\/|$))/.test(path)

/** The disk that holds a file or folder. The system's own disk is never away. */
function findDiskOf(file: string, mounted: readonly string[]): string[] {
  const [disk] = mounted
    .filter((folder) => isAtOrBelow(file, folder))
    .toSorted((one, other) => other.length - one.length)
  return disk && disk !== '/' ? [disk] : []
}

/**
 * Returns all folders below this one that are disks of their own now. All are real paths. Never waits for a disk. The disk
 * of the folder itself is remembered, too.
 */
export function findInnerDisks(root: string): string[] {
  const mounted = mountedFolders()
  for (const disk of present) if (!mounted.includes(disk)) present.delete(disk)
  const disks = mounted.filter((disk) => isBelow(disk, root) && !isHidden(disk.slice(root.length)))
  // While the disk of a whole vault is away, an empty folder would take new notes, too.
  remember([...disks, ...findDiskOf(root, mounted)])
  return disks
}

/**
 * Returns all folders below this one whose disk is away. Nothing was deleted there, whatever the folder holds now: it
 * may have had files before the disk was mounted on it.
 */
export function findAwayDisks(folder: string): string[] {
  const [path, root] = resolvePathAliases(folder)
  const disks = findInnerDisks(root)
  const away = [...known.keys()].filter((disk) => isBelow(disk, root) && !disks.includes(disk))
  return away.map((disk) => path + disk.slice(root.length))
}

/** Nobody can change a folder while a disk is mounted on it. Its other times can be those of a folder that was copied. */
function isChangedSince(folder: string, time: number): boolean {
  try {
    return statSync(folder).ctimeMs > time
  } catch {
    return false
  }
}

/**
 * Whether somebody has made the disk's folder anew or put something in it, to do without the disk. If the open vault was on
 * the disk, this must be its notes: other programs leave files there, too.
 */
function isReplaced(disk: string, time: number): boolean {
  if (!isChangedSince(disk, time)) return false
  const vault = getVaultPath()
  if (!vault || !isAtOrBelow(resolvePathAliases(vault)[1], disk)) return true
  if (!hasNotes(vault)) return false
  // From now on, its notes may change as in any folder.
  forgetDisk(disk)
  return true
}

/** Whether a file at this path would vanish once a disk is back. */
export function isDiskAway(path: string): boolean {
  if (known.size === 0) return false
  const mounted = mountedFolders()
  const away = [...known].filter(([disk, time]) => time !== GIVEN_UP && !mounted.includes(disk))
  // The path may be on a slow disk.
  if (away.length === 0) return false
  const [, real] = resolvePathAliases(path)
  return away.some(([disk, time]) => isAtOrBelow(real, disk) && !isReplaced(disk, time))
}

/** Called for notes that are read or written, since one may be a link to another disk. */
export function rememberDiskOf(path: string, vault: string): void {
  const [[, file], [, root]] = [resolvePathAliases(path), resolvePathAliases(vault)]
  if (isAtOrBelow(file, root)) return
  remember(findDiskOf(file, mountedFolders()).filter((disk) => !isAtOrBelow(root, disk)))
}

/** Called when the files of a disk are in an ordinary folder now. */
export function forgetDisk(folder: string): void {
  if (known.delete(resolvePathAliases(folder)[1])) store()
}

/** Called for a folder that the user chooses by hand. It is meant as it is, unless a disk has left it untouched. */
export function takeFolderAsItIs(folder: string): void {
  const [, path] = resolvePathAliases(folder)
  const mounted = mountedFolders()
  for (const [disk, time] of known)
    if (isAtOrBelow(path, disk) && !mounted.includes(disk) && isChangedSince(disk, time)) forgetDisk(disk)
}

/** Called after the user has deleted a folder, and may want another one at its place. What the disks hold still counts. */
export function giveUpInnerDisks(folder: string): void {
  const [, root] = resolvePathAliases(folder)
  const mounted = mountedFolders()
  const disks = [...known.keys()].filter((disk) => isAtOrBelow(disk, root) && !mounted.includes(disk))
  if (disks.length === 0) return
  for (const disk of disks) known.set(disk, GIVEN_UP)
  store()
}

/** Called after Yorv has moved a folder, or found that its vault was moved. */
export function moveInnerDisks(from: string, to: string): void {
  const [[, old], [, next]] = [resolvePathAliases(from), resolvePathAliases(to)]
  const moved = [...known].filter(([disk]) => isAtOrBelow(disk, old))
  if (moved.length === 0) return
  for (const [disk, time] of moved) {
    known.delete(disk)
    known.set(next + disk.slice(old.length), time)
  }
  store()
}
