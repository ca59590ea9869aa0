import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

/** Left for the window, which reports once that an older version passed the start on to a newer one. */
export interface RedirectNote {
  from: string
  to: string
  ts: number
}

const PREFIX = 'app-'
const SAFE_GRAPHICS = '--graphics-safe-mode'

/** Numbers by their value; a version without a label comes after the same one with a label. */
export function compareAppFolders(one: string, other: string): number {
  const [[numbers, label], [otherNumbers, otherLabel]] = [one, other].map((name) => {
    const [digits = '', text = ''] = name.slice(PREFIX.length).split('-')
    return [digits.split('.').map(Number), text] as const
  }) as [readonly [number[], string], readonly [number[], string]]
  for (let at = 0; at < Math.max(numbers.length, otherNumbers.length); at++) {
    const difference = (numbers[at] ?? 0) - (otherNumbers[at] ?? 0)
    if (difference) return difference
  }
  if (label === otherLabel) return 0
  if (!label || !otherLabel) return label ? -1 : 1
  return label < otherLabel ? -1 : 1
}

export interface InstallerRedirectOptions {
  /** The running program's file. */
  executable: string
  args: string[]
  noteFile: string
  /** Starts a program that goes on by itself. */
  run(program: string, args: string[]): void
}

/** On Windows each version has a folder of its own: an older one starts the newest. True when it has. */
export function installerRedirect({ executable, args, noteFile, run }: InstallerRedirectOptions): boolean {
  const running = basename(dirname(executable))
  const root = dirname(dirname(executable))
  const installer = join(root, 'Update.exe')
  if (!running.startsWith(PREFIX) || !existsSync(installer)) return false
  try {
    const isFolder = (name: string) => statSync(join(root, name), { throwIfNoEntry: false })?.isDirectory()
    const versions = readdirSync(root).filter((name) => name.startsWith(PREFIX) && isFolder(name))
    const newest = versions.sort(compareAppFolders).at(-1)
    if (versions.length < 2 || !newest || newest === running) return false
    const program = basename(executable)
    if (!existsSync(join(root, newest, program))) return false
    try {
      const note: RedirectNote = { from: running.slice(PREFIX.length), to: newest.slice(PREFIX.length), ts: Date.now() }
      mkdirSync(dirname(noteFile), { recursive: true })
      writeFileSync(noteFile, JSON.stringify(note))
    } catch {
      // The new version starts all the same.
    }
    const passedOn = args.includes(SAFE_GRAPHICS) ? ['--process-start-args', SAFE_GRAPHICS] : []
    run(installer, ['--processStart', program, ...passedOn])
    return true
  } catch {
    return false
  }
}

/** The note is read once. */
export async function takeRedirectNote(noteFile: string): Promise<RedirectNote | null> {
  try {
    const note = JSON.parse(await readFile(noteFile, 'utf8')) as RedirectNote
    await rm(noteFile)
    return note
  } catch {
    return null
  }
}
