import { existsSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'

/** The name as the folder spells it: nothing gets a second name there that differs only in letter case. */
export function spelledName(folder: string, name: string): string {
  let found = ''
  for (const part of name.split('/')) {
    const names = existsSync(join(folder, found)) ? readdirSync(join(folder, found)) : []
    const other = names.includes(part) ? part : names.find((name) => name.toLowerCase() === part.toLowerCase())
    found = join(found, other ?? part)
  }
  return found
}

/** Changes the letter case of a note, or of the folder at that depth above it. Returns the new name. */
export function changeLetterCase(folder: string, note: string, depth: number): string {
  const parts = note.split('/')
  const from = parts.slice(0, 1 + (depth % parts.length))
  const name = from.at(-1)!.replace(/\.md$/, '')
  const changed = name === name.toUpperCase() ? name.toLowerCase() : name.toUpperCase()
  const to = join(...from.slice(0, -1), from.at(-1)!.replace(name, changed))
  renameSync(join(folder, ...from), join(folder, to))
  return to
}
