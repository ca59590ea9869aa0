import { assetPlaces, drawnAddress } from '#shared/asset-address.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'

const isVaultSvg = (url: string) => /^yorv-asset:[^#?]*\.svg(?:[#?]|$)/i.test(url)

/** The path of the file that an address of the vault means; null when there is none. */
export async function findVaultFile(url: string): Promise<string | null> {
  const { fs, vaultDir } = getRuntimeAdapters()
  for (const place of assetPlaces(url)) {
    const path = `${vaultDir()}/${place}`
    if (await fs.exists(path)) return path
  }
  return null
}

async function readSvg(url: string): Promise<string> {
  const path = await findVaultFile(url)
  if (path === null) throw new Error('File not found')
  return getRuntimeAdapters().fs.readFile(path)
}

/**
 * Where a picture can be loaded from, also one of the vault (`vaultAssetUrl`). An SVG file may hold scripts, so the
 * page's server never sends one; as data of an image they can't run. Rejects if that file can't be read.
 */
export const pictureAddress = async (url: string, addressOf = drawnAddress): Promise<string> =>
  isVaultSvg(url) ? `data:image/svg+xml,${encodeURIComponent(await readSvg(url))}` : addressOf(url)

export function showPicture(image: HTMLImageElement, url: string): void {
  if (!isVaultSvg(url)) {
    image.src = drawnAddress(url)
    return
  }
  void pictureAddress(url).then(
    (address) => (image.src = address),
    () => image.dispatchEvent(new Event('error')),
  )
}
