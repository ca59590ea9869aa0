import { collectionAfterMove, isAtOrBelow, noteBaseName, pathBaseName } from '#shared/paths/index.ts'
import { dailyNotesController } from '../daily-notes/daily-notes-controller.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { notesController } from '../notes/notes-controller.ts'
import { collectionFolderForRename } from './collection-definition.ts'
import type { CollectionDefinition } from './collection-types.ts'
import { inVault, saveCollection } from './definition-files.ts'
import { moveEntryCoverPaths, readCollectionEntry, renameEntryCollection } from './entry-note.ts'

/** Whether other collections keep entries in the folder, too. */
export const isSharedFolder = ({ id, folder }: CollectionDefinition, all: readonly CollectionDefinition[]): boolean =>
  all.some((other) => other.id !== id && isAtOrBelow(other.folder.toLowerCase(), folder.toLowerCase()))

/** From the disk: the window may not have listed the whole vault yet. */
async function entriesOnDisk(definition: CollectionDefinition): Promise<string[]> {
  const { fs } = getRuntime().adapters
  const folder = inVault(definition.folder)
  if (!(await fs.exists(folder))) return []
  const paths = (await fs.scanDir(folder)).map(({ path }) => path).filter((path) => /\.md$/i.test(path))
  const texts = await dailyNotesController.readContentMap(paths)
  return paths.filter((path) => readCollectionEntry(definition, path, texts[path] ?? ''))
}

/** The new folder; the old one when it is missing or other collections use it. */
async function moveFolder(
  definition: CollectionDefinition,
  name: string,
  all: readonly CollectionDefinition[],
): Promise<string> {
  const { folder } = definition
  const newFolder = collectionFolderForRename(folder, name)
  if (newFolder === folder || isSharedFolder(definition, all)) return folder
  if (!(await getRuntime().adapters.fs.exists(inVault(folder)))) return folder
  const { success, code } = await notesController.rename(inVault(folder), pathBaseName(newFolder))
  if (success) return newFolder
  throw new Error(
    code === 'EEXIST'
      ? `There's already a folder called ${newFolder}`
      : `Couldn't rename the ${definition.name} folder`,
  )
}

/** The text of an entry. */
interface Renamed {
  before: string
  after: string
}

/** Everything as it was, as far as the disk allows. Whatever stays is found by the collection's file all the same. */
async function takeBack(
  definition: CollectionDefinition,
  next: CollectionDefinition,
  renamed: ReadonlyMap<string, Renamed>,
): Promise<void> {
  const { folder } = next
  const old = { ...next, folder: definition.folder, formerFolders: [folder] }
  for (const [path, { before, after }] of renamed) {
    await notesController
      .rewrite(path, (text) => {
        if (text === before) return null
        return text === after ? before : moveEntryCoverPaths(old, renameEntryCollection(text, next, definition.name))
      })
      .catch((failure: unknown) => console.error('[Collections] Could not take the new name back:', failure))
  }
  if (folder === definition.folder) return
  const { success, error } = await notesController.rename(inVault(folder), pathBaseName(definition.folder))
  if (success) await saveCollection(definition)
  else console.error('[Collections] Could not take the new folder back:', error)
}

/** Gives a collection another name, which all its notes bear. If that fails, everything is as it was. */
export async function renameCollection(
  definition: CollectionDefinition,
  name: string,
  all: readonly CollectionDefinition[],
): Promise<CollectionDefinition> {
  const folder = await moveFolder(definition, name, all)
  const moved = collectionAfterMove(definition, definition.folder, folder)
  const { formerFolders: _, ...kept } = moved
  const next = { ...kept, name }
  const renamed = new Map<string, Renamed>()
  let current: string | null = null
  try {
    if (moved !== definition) await saveCollection(moved)
    for (const path of await entriesOnDisk(moved)) {
      current = path
      await notesController.rewrite(path, (before) => {
        const after = moveEntryCoverPaths(moved, renameEntryCollection(before, definition, name))
        renamed.set(path, { before, after })
        return after
      })
    }
    current = null
    await saveCollection(next)
    return next
  } catch (error) {
    console.error('[Collections] Could not rename the collection:', error)
    await takeBack(definition, next, renamed)
    const what = current ? noteBaseName(current) : 'It'
    throw new Error(`${what} could not be saved, so the collection keeps its name`, { cause: error })
  }
}
