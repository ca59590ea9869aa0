import { assetPlaces, drawnAddress } from '#shared/asset-address.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'

const isVaultSvg = (url: string) => /^yorv-asset:[^#?]*\.svg(?:[#?]|$)/i.test(url)

async function readSvg(url: string): Promise<string> {
  const { fs, vaultDir } = getRuntimeAdapters()
  for (const place of assetPlaces(url)) {
    const path = `${vaultDir()}/${place}`
    if (await fs.exists(path)) return fs.readFile(path)
  }
  throw new Error('File not found')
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
