import { Facet } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'
import { foldName } from '#core/note-files/note-names.ts'
import { showPicture } from '#core/vault/show-picture.ts'
import { appStore, vaultTree } from '#core/workspace/index.ts'
import { assetPath, vaultAssetUrl, vaultFileUrl } from '#shared/asset-address.ts'
import {
  forwardSlashPath,
  isBelow,
  isImagePath,
  pathBaseName,
  pathBelow,
  pathDirName,
  stripLockedSuffix,
} from '#shared/paths/index.ts'
import { decodeEntities } from './entities.ts'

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
 * Returns all files in the vault that have the name of this picture, once the vault is listed. This runs for each
 * drawing, so it copies no list.
 */
export function filesNamedLike(url: string): readonly { path: string }[] {
  const { index, isComplete } = vaultTree.getState()
  // A picture that is part of its address can be long.
  if (!index || !isComplete || /^(?:https?|data):/.test(url)) return []
  const written = pathBaseName(forwardSlashPath(decodeEntities(url).split(/[#?]/, 1)[0]!))
  let name = written
  try {
    name = decodeURIComponent(written)
  } catch {
    // The name itself contains a percent sign.
  }
  return index.names.filesNamed(foldName(name))
}

/**
 * Returns the picture that a note means if its folder was renamed or moved. Many pictures have names such as
 * "image.png", and a wrong one is worse than none, so the name has to be the only one: below the note's folder, or in
 * the whole vault.
 */
function movedPicture(url: string, noteFolder: string): string | undefined {
  const namesakes = filesNamedLike(url).filter(({ path }) => isImagePath(stripLockedSuffix(path)))
  const near = namesakes.filter(({ path }) => isBelow(path, noteFolder))
  const found = near.length ? near : namesakes
  return found.length === 1 ? found[0]!.path : undefined
}

/**
 * The addresses at which a picture of a note may be found, in their order. Yorv writes paths from the vault's top,
 * other programs from the note's folder. The last one is that of a picture that was moved.
 */
export function picturePlaces(notePath: string | null, url: string): string[] {
  const { vaultPath } = appStore.getState()
  const inVault = vaultPath && notePath ? pathBelow(notePath, vaultPath) : null
  const places = picturePlacesFrom(pathDirName(inVault ?? ''), url)
  if (!vaultPath) return places
  const moved = movedPicture(url, inVault ? pathDirName(notePath!) : vaultPath)
  return moved === undefined ? places : [...places, vaultFileUrl(stripLockedSuffix(pathBelow(moved, vaultPath)!))]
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
