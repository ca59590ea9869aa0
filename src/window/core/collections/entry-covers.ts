import { drawnAddress, vaultAssetUrl } from '#shared/asset-address.ts'
import { forwardSlashPath, pathBaseName, pathBelow } from '#shared/paths/index.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import { appStore } from '../workspace/app-store.ts'
import type { CollectionDefinition, CollectionEntry, CollectionEntryInput } from './collection-types.ts'
import { inVault } from './definition-files.ts'
import { matchText } from './match-text.ts'

const LONGEST_NAME = 60

function coverFileName({ name, values }: CollectionEntryInput, url: string): string {
  const title = matchText(name)
  const words = typeof values.year === 'number' ? `${title} ${values.year}` : title
  const base = [...words.trim().replaceAll(' ', '-')].slice(0, LONGEST_NAME).join('')
  const extension = /\.(jpe?g|png|webp)(?=\?|$)/i.exec(url)?.[1]?.toLowerCase().replace('jpeg', 'jpg') ?? 'jpg'
  return `${base || 'cover'}.${extension}`
}

/**
 * Returns the path of the new file in the vault, or null if there is no such cover. The user gets no message about
 * this.
 */
export async function downloadCover(
  { folder }: CollectionDefinition,
  input: CollectionEntryInput,
  url: string,
): Promise<string | null> {
  const covers = `${folder}/covers`
  const targetPath = inVault(`${covers}/${coverFileName(input, url)}`)
  try {
    const { success, path } = await requireAppBridge().collectionsDownloadCover({ url, targetPath })
    return success ? `${covers}/${pathBaseName(path)}` : null
  } catch (error) {
    console.error('[Collections] Could not save the cover:', error)
    return null
  }
}

/** A cover as a path relative to the vault, however the note writes it; null for one outside. */
function coverPath(cover: string): string | null {
  const path = forwardSlashPath(cover)
  const vault = appStore.getState().vaultPath ?? ''
  const names: string[] = []
  for (const name of (pathBelow(path, vault) ?? path).split('/')) {
    if (name === '..' && !names.length) return null
    if (name === '..') names.pop()
    else if (name && name !== '.') names.push(name)
  }
  return names.join('/')
}

/** Deletes a cover that is no longer used, as its note is. Only images that Yorv may have saved are deleted. */
export async function deleteUnusedCover(
  { folder }: CollectionDefinition,
  cover: string | null,
  others: readonly CollectionEntry[],
): Promise<void> {
  const path = cover && coverPath(cover)
  const covers = `${folder}/covers/`
  if (!path?.startsWith(covers) || !/^[^/]+\.(?:jpe?g|png|webp)$/i.test(path.slice(covers.length))) return
  const isSame = (other: string | null) => other !== null && coverPath(other)?.toLowerCase() === path.toLowerCase()
  if (others.some((entry) => isSame(entry.cover))) return
  const { success, error } = await requireAppBridge().deleteFile(inVault(path))
  if (!success) console.warn('[Collections] Could not delete the cover:', error)
}

/** The address at which a page can draw a cover. */
export function coverAddress(cover: string | null): string | null {
  if (!cover || /^https:\/\//i.test(cover)) return cover || null
  const path = coverPath(cover)
  return path && drawnAddress(vaultAssetUrl(path))
}
