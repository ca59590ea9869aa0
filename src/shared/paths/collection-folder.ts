import { isAtOrBelow, isBelow } from './path-text.ts'

/** What the file of a collection says of folders, relative to the vault. */
export interface CollectionFolders {
  folder: string
  /** Earlier paths of the folder. The covers of its entries may still use them. */
  formerFolders?: string[]
}

/** Returns the collection after a folder was renamed, or the same object if the rename doesn't concern it. */
export function collectionAfterMove<Collection extends CollectionFolders>(
  collection: Collection,
  from: string,
  to: string,
): Collection {
  const { folder, formerFolders = [] } = collection
  // The file may name the folder in another letter case.
  if (from === to || !isAtOrBelow(folder.toLowerCase(), from.toLowerCase())) return collection
  const moved = to + folder.slice(from.length)
  const former = [...formerFolders.filter((other) => other !== folder && other !== moved), folder]
  return { ...collection, folder: moved, formerFolders: former }
}

/** Returns the current path of an image that a note names by an earlier path of the collection's folder. */
export function collectionImagePath({ folder, formerFolders = [] }: CollectionFolders, image: string): string {
  const isInside = (other: string) => isBelow(image.toLowerCase(), other.toLowerCase())
  const former = isInside(folder) ? undefined : formerFolders.findLast(isInside)
  return former === undefined ? image : folder + image.slice(former.length)
}
