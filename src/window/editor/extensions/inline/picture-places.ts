import { Facet } from '@codemirror/state'
import { appStore } from '#core/workspace/index.ts'
import { vaultAssetUrl } from '#shared/asset-address.ts'
import { pathDirName } from '#shared/paths/index.ts'

/** The note whose text an editor shows; its pictures may be named from its folder. */
export const shownNote = Facet.define<() => string | null, () => string | null>({
  combine: ([getPath = () => null]) => getPath,
})

const wholeAddress = /^(?:https?:\/\/|data:|yorv-asset:\/\/)/

/** Null when the path leaves the vault. */
function pathFromFolder(folder: string, path: string): string | null {
  const segments = folder ? folder.split('/').map(encodeURIComponent) : []
  for (const segment of path.split('/')) {
    if (segment !== '..') {
      if (segment && segment !== '.') segments.push(segment)
    } else if (segments.pop() === undefined) return null
  }
  return segments.join('/')
}

/** `folder` is a path from the vault's top. */
export function picturePlacesFrom(folder: string, url: string): string[] {
  if (wholeAddress.test(url)) return [url]
  const fromFolder = url.startsWith('/') ? null : pathFromFolder(folder, url)
  const places = /^\.\.?\//.test(url) ? [fromFolder] : [url, fromFolder]
  return [...new Set(places)].flatMap((place) => (place === null ? [] : [vaultAssetUrl(place)]))
}

/**
 * The addresses at which a picture of a note may be found, in their order. Yorv writes paths from the vault's top,
 * other programs from the note's folder.
 */
export function picturePlaces(notePath: string | null, url: string): string[] {
  const { vaultPath } = appStore.getState()
  const folder =
    vaultPath && notePath?.startsWith(`${vaultPath}/`) ? pathDirName(notePath.slice(vaultPath.length + 1)) : ''
  return picturePlacesFrom(folder, url)
}
