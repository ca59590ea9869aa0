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
 * Loads a picture from an address, also of the vault (`vaultAssetUrl`). An SVG file may hold scripts, so the page's
 * server never sends one; as data of an image they can't run.
 */
export function showPicture(image: HTMLImageElement, url: string): void {
  if (!isVaultSvg(url)) {
    image.src = drawnAddress(url)
    return
  }
  void readSvg(url).then(
    (text) => (image.src = `data:image/svg+xml,${encodeURIComponent(text)}`),
    () => image.dispatchEvent(new Event('error')),
  )
}
