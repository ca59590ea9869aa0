import { lstatSync, rmSync, utimesSync } from 'node:fs'
import { renameNoReplace } from '#desktop/system/native.ts'
import { errorCode } from '#shared/result.ts'
import { copyToNew } from './copy-to-new.ts'
import { placeFile } from './place-file.ts'

const stateOf = (path: string): string => {
  const { ino, size, mtimeNs } = lstatSync(path, { bigint: true })
  return [ino, size, mtimeNs].join(':')
}

/**
 * Renames a file or folder. A folder of the vault may be a disk of its own, to which nothing can be renamed: a file is
 * copied there and then deleted. Throws EEXIST and changes nothing if the target exists.
 */
export async function moveFile(from: string, to: string): Promise<void> {
  try {
    return renameNoReplace(from, to)
  } catch (error) {
    if (errorCode(error) !== 'EXDEV' || !lstatSync(from).isFile()) throw error
  }
  const { atime, mtime } = lstatSync(from)
  const state = stateOf(from)
  await placeFile(to, { followLinks: false, replace: false }, async (temporary) => {
    await copyToNew(from, temporary)
    utimesSync(temporary, atime, mtime)
  })
  if (stateOf(from) !== state) {
    rmSync(to)
    throw new Error('Another program has changed the file while it was moved.')
  }
  rmSync(from)
}
