import { getRuntime } from '#core/context/index.ts'
import { assetPlaces, vaultAssetUrl } from '#shared/asset-address.ts'
import { forwardSlashPath, isBelow } from '#shared/paths/index.ts'
import type { Capture } from '../capture-types.ts'

function placesOf(reference: string, vault: string): string[] {
  if (/^(?:https?|data):/i.test(reference)) return []
  if (/^file:\/\//i.test(reference)) return [decodeURIComponent(new URL(reference).pathname)]
  const path = forwardSlashPath(reference)
  if (/^(?:\/|[a-z]:\/)/i.test(path)) return [path]
  const address = /^yorv-asset:/i.test(reference) ? reference : vaultAssetUrl(path)
  return assetPlaces(address).map((place) => `${vault}/${place}`)
}

/** The file of the vault that was captured, if it is one. */
export async function findCaptureFile(
  object: Capture,
  vault: string | null,
  exists: (path: string) => Promise<boolean> = getRuntime().adapters.fs.exists,
): Promise<string | null> {
  const reference = object.kind === 'image' ? object.imageRef : object.kind === 'pdf' ? object.filePath : null
  if (!reference || !vault) return null
  try {
    for (const path of placesOf(reference, vault)) if (isBelow(path, vault) && (await exists(path))) return path
  } catch {
    // An address that can't be read, or a path that leads out of the vault.
  }
  return null
}
