import { pathBaseName, takeFreeName, unlessTaken } from '#shared/paths/index.ts'
import type { OperationFiles } from './publish.ts'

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
  const dot = name.lastIndexOf('.')
  const [stem, suffix] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  await takeFreeName(
    `${folder}/${name}`,
    (count) => `${folder}/${stem} ${count + 1}${suffix}`,
    (path) => unlessTaken(path, fs.renameNoReplace!(leftover, path)),
  )
}
