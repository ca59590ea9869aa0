import { copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import type { StoredSettings } from '#shared/settings'

export function parseSettingsFile(text: string): StoredSettings {
  const parsed: unknown = JSON.parse(text)
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) {
    throw new SyntaxError('Settings file must contain a JSON object')
  }
  return parsed as StoredSettings
}

/** The settings before stray bytes: when the parser names the place where it stopped, what stands before it may be whole. */
export function salvageSettingsPrefix(text: string, error: unknown): StoredSettings | undefined {
  const position = /\bposition (\d+)/.exec(error instanceof Error ? error.message : '')?.[1]
  if (position === undefined) return undefined
  try {
    return parseSettingsFile(text.slice(0, Number(position)))
  } catch {
    return undefined
  }
}

/** Writes beside the file, flushes and renames, so that a crash leaves the old settings or the new ones. */
export async function replaceSettingsFile(path: string, text: string): Promise<void> {
  const folder = dirname(path)
  const random = Math.random().toString(36).slice(2)
  const temporary = join(folder, `.settings.json.${process.pid}.${Date.now()}.${random}.tmp`)
  await mkdir(folder, { recursive: true })
  try {
    await writeFile(temporary, text, { mode: 0o600, flush: true })
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** Keeps a damaged settings file under a dated name, before the next write takes its place. */
export async function setAsideSettingsFile(path: string, now = new Date()): Promise<void> {
  const extension = extname(path)
  const date = now.toISOString().replace(/[:.]/g, '-')
  const aside = `${path.slice(0, -extension.length)}-unreadable-${date}${extension}`
  // A file that may not be read can still be renamed.
  await copyFile(path, aside)
    .catch(() => rename(path, aside))
    .catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
    })
}
