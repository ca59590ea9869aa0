import { Facet } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'
import { showPicture } from '#core/vault/show-picture.ts'
import { appStore } from '#core/workspace/index.ts'
import { assetPath, vaultAssetUrl } from '#shared/asset-address.ts'
import { pathBelow, pathDirName } from '#shared/paths/index.ts'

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
  const inVault = vaultPath && notePath ? pathBelow(notePath, vaultPath) : null
  return picturePlacesFrom(pathDirName(inVault ?? ''), url)
}

/** The other addresses at which a picture may be found. */
const otherPlaces = new WeakMap<HTMLImageElement, string[]>()

/** Shows a picture of a note from the first of its places that has it. */
export function showFromPlaces(image: HTMLImageElement, [first, ...others]: string[]): void {
  otherPlaces.set(image, others)
  if (first !== undefined) showPicture(image, first)
}

/** Tables draw their pictures from the vault's top; one that is not there is looked for beside the note, too. */
export const picturesBesideNote = ViewPlugin.define((view) => {
  const { contentDOM } = view
  function showNext({ target: image }: Event) {
    if (!(image instanceof HTMLImageElement) || image.closest('.cm-content') !== contentDOM) return
    // This image handles its errors itself.
    if (image.onerror) return
    const source = image.getAttribute('src') ?? ''
    const others = otherPlaces.get(image)
    if (others) showFromPlaces(image, others)
    else if (source.startsWith(assetPath))
      showFromPlaces(image, picturePlaces(view.state.facet(shownNote)(), source.slice(assetPath.length)))
  }
  // These events don't bubble.
  contentDOM.addEventListener('error', showNext, true)
  return { destroy: () => contentDOM.removeEventListener('error', showNext, true) }
})
