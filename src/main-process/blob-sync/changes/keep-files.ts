import { fittingStem, pathBaseName, takeFreeName, unlessTaken } from '#shared/paths/index.ts'
import type { OperationFiles } from './publish.ts'

/** Takes the file out of what the vault lists, indexes and syncs. */
const SUFFIX = '.recovered'

/**
 * Leaves what lies at the path of an unfinished change, or puts the old file back where nothing does. All that the
 * change has set aside goes to the folder, under the name of its note. True when there was such a file.
 */
export async function keepFiles(files: OperationFiles, folder: string): Promise<boolean> {
  const { fs, target, source, staging, preimage, postimage, renaming } = files
  const isEmpty = !(await fs.exists(target)) && !(source && (await fs.exists(source)))
  const old = preimage ?? renaming
  if (isEmpty && old && (await fs.exists(old))) await fs.renameNoReplace!(old, source ?? target)

  let hasKept = false
  for (const leftover of [preimage, postimage, staging, renaming]) {
    if (!leftover || !(await fs.exists(leftover))) continue
    await fs.mkdir(folder)
    await moveToFreeName(files, leftover, folder)
    hasKept = true
  }
  return hasKept
}

async function moveToFreeName({ fs, target }: OperationFiles, leftover: string, folder: string): Promise<void> {
  const name = pathBaseName(target)
  const placeOf = (end: string) => `${folder}/${fittingStem(name, end)}${end}`
  await takeFreeName(
    placeOf(SUFFIX),
    (count) => placeOf(`.${count + 1}${SUFFIX}`),
    (path) => unlessTaken(path, fs.renameNoReplace!(leftover, path)),
  )
}
