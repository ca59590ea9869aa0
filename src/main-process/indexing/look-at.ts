import { lstatSync, readdirSync, statSync } from 'node:fs'
import { PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import { isAccessDenied } from '../vault/files/access-denied.ts'

export const FILE = 0
const FOLDER = 1
export const PROTECTED_FOLDER = 2

/** An entry of a folder, in a form that can be sent to another thread. */
export interface Entry {
  path: string
  isDirectory: boolean
  isFile: boolean
  isLink: boolean
}

export interface Found {
  path: string
  kind: number
  modified: number
  created: number
  size: number
  /** What a folder holds. */
  inside: Entry[] | null
  /** What is found inside, if that is looked at ahead. */
  contents: Promise<Found[]> | null
}

export const nameOf = ({ path }: Entry) => path.slice(path.lastIndexOf('/') + 1)

/** A link may lead anywhere or nowhere, a file may go while its folder is read, or be closed to the user: the rest counts. */
function statusOf({ path, isLink }: Entry) {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch (error) {
    if (isLink || isAccessDenied(error)) return undefined
    throw error
  }
}

export const listFolder = (folder: string) =>
  readdirSync(folder, { withFileTypes: true }).map((entry): Entry => ({
    path: `${folder}/${entry.name}`,
    isDirectory: entry.isDirectory(),
    isFile: entry.isFile(),
    isLink: entry.isSymbolicLink(),
  }))

export function entriesOf(folder: string): Entry[] | undefined {
  try {
    return listFolder(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    // Such as the lost+found of a disk.
    if (isAccessDenied(error)) return []
    throw error
  }
}

export function lookAt(entry: Entry): Found | null {
  const { path, isDirectory } = entry
  const status = statusOf(entry)
  // A pipe or a folder under a note's name cannot be read as one.
  if (!status || (isDirectory ? !status.isDirectory() : !status.isFile())) return null
  const inside = isDirectory ? entriesOf(path) : null
  if (inside === undefined) return null
  const isProtected = inside?.some((inner) => nameOf(inner) === PROTECTED_FOLDER_MANIFEST_NAME)
  return {
    path,
    kind: !inside ? FILE : isProtected ? PROTECTED_FOLDER : FOLDER,
    modified: status.mtime.getTime(),
    created: status.birthtime.getTime(),
    size: status.size,
    inside,
    contents: null,
  }
}

/** When a file was created and changed, in milliseconds. Null if there is none, or only a link. */
export function timesOf(path: string): { created: number; modified: number } | null {
  try {
    const status = lstatSync(path, { throwIfNoEntry: false })
    return status?.isFile() ? { created: status.birthtime.getTime(), modified: status.mtime.getTime() } : null
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return null
    throw error
  }
}
