import { hash } from 'node:crypto'
import { DEFAULT_SYNC_TYPE_TOGGLES } from '#shared/sync/index.ts'
import type { EffectiveSyncSettings } from '#shared/sync/service/index.ts'
import type { PreflightSettings } from './types.ts'

export const sha256 = (data: string | Uint8Array): string => hash('sha256', data)

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value)

/** Alike for settings that mean the same, so that their digest is too. */
export function resolvePreflightSettings({
  syncToggles,
  excludedFolders = [],
}: PreflightSettings): EffectiveSyncSettings {
  const { images, audio, pdf } = { ...DEFAULT_SYNC_TYPE_TOGGLES, ...syncToggles }
  const folders = new Map<string, string>()
  for (const name of excludedFolders.map((folder) => folder.trim())) {
    const key = name.toLowerCase()
    if (name && !folders.has(key)) folders.set(key, name)
  }
  return { syncToggles: { images, audio, pdf }, excludedFolders: [...folders.values()].sort() }
}

export const computeSettingsDigest = (settings: PreflightSettings): string =>
  sha256(JSON.stringify(resolvePreflightSettings(settings)))

export const digestSortedLines = (lines: readonly string[]): string => sha256([...lines].sort().join('\n'))

export const digestLocalFiles = (files: readonly { path: string; hash: string }[]): string =>
  digestSortedLines(files.map((file) => `${file.path}\0${file.hash}`))

/** The order of all lists of a plan, and of what is uploaded by it. */
export const byPath = (a: { path: string }, b: { path: string }): number =>
  a.path < b.path ? -1 : Number(a.path > b.path)
