import { lstatSync, readdirSync } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { foldPathText } from '#shared/paths/index.ts'
import { errorCode } from '#shared/result.ts'
import { keepTurnShort } from './short-turns.ts'

/** Doesn't follow links. Also returns null for paths that can't exist, such as one below a file. */
export function entryStatus(path: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) ?? null
  } catch (error) {
    if (['ENOTDIR', 'ENAMETOOLONG'].includes(errorCode(error) ?? '')) return null
    throw error
  }
}

const withOtherCase = (name: string) =>
  name.replace(/[a-z]+|[A-Z]+/g, (letters) => (letters < 'a' ? letters.toLowerCase() : letters.toUpperCase()))

/** On a disk without letter case, a file is also found under names that its folder doesn't list. */
export function isListedSo(path: string): boolean {
  const [folder, name] = [dirname(path), basename(path)]
  const [found, other] = [entryStatus(path), entryStatus(join(folder, withOtherCase(name)))]
  return found?.ino !== other?.ino || readdirSync(folder).includes(name)
}

/** Returns the names in the folder that equal the given one, apart from letter case and Unicode form. */
function namesLike(folder: string, name: string): string[] {
  const key = foldPathText(name)
  return readdirSync(folder).filter((other) => !other.includes('\\') && foldPathText(other) === key)
}

/** See `FileApi.spelledPath`. */
export async function spelledPath(root: string, path: string): Promise<string | null> {
  const names = relative(root, path).split(sep).filter(Boolean)
  let found = root
  for (const [index, name] of names.entries()) {
    await keepTurnShort()
    const exact = join(found, name)
    const alike = entryStatus(exact) || !entryStatus(found)?.isDirectory() ? [name] : namesLike(found, name)
    if (alike.length > 1) return null
    if (alike.length === 0) return join(found, ...names.slice(index))
    found = join(found, alike[0]!)
  }
  return found
}
