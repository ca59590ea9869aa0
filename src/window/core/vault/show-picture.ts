import { assetPlaces, drawnAddress } from '#shared/asset-address.ts'
import { LOCKED_FILE_MESSAGE, LOCKED_FILE_SUFFIX } from '#shared/paths/index.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'
import { hideWhenLocked, isLockedAsset } from './protected-pictures.ts'

const isVaultSvg = (url: string) => /^yorv-asset:[^#?]*\.svg(?:\.yorv-lock)?(?:[#?]|$)/i.test(url)

/** Returns the path of the file to which an address of the vault leads, or null if there is none. */
export async function findVaultFile(url: string): Promise<string | null> {
  const { fs, vaultDir } = getRuntimeAdapters()
  for (const place of assetPlaces(url)) {
    const path = `${vaultDir()}/${place}`
    for (const file of [path, path + LOCKED_FILE_SUFFIX]) if (await fs.exists(file)) return file
  }
  return null
}

async function readSvg(url: string): Promise<string> {
  const path = await findVaultFile(url)
  if (path === null) throw new Error('File not found')
  const text = await getRuntimeAdapters().fs.readFile(path)
  if (text === LOCKED_FILE_MESSAGE) throw new Error(text)
  return text
}

/**
 * Where a picture can be loaded from, also one of the vault (`vaultAssetUrl`). An SVG file may hold scripts, so the
 * page's server never sends one; as data of an image they can't run. Rejects if that file can't be read.
 */
export const pictureAddress = async (url: string, addressOf = drawnAddress): Promise<string> =>
  isVaultSvg(url) ? `data:image/svg+xml,${encodeURIComponent(await readSvg(url))}` : addressOf(url)

export function showPicture(image: HTMLImageElement, url: string): void {
  // Callers may still have to put the image into the page.
  if (isLockedAsset(url)) return queueMicrotask(() => image.dispatchEvent(new Event('error')))
  hideWhenLocked(image, url)
  if (!isVaultSvg(url)) {
    image.src = drawnAddress(url)
    return
  }
  void pictureAddress(url).then(
    (address) => (image.src = address),
    () => image.dispatchEvent(new Event('error')),
  )
}
