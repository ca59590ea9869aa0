import { isAtOrBelow, noteBaseName, pathBaseName } from '#shared/paths/index.ts'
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

/**
 * Gives a collection another name, which all its notes bear. Whatever fails on the way, the file of the collection
 * names the folder and the name by which its entries are found.
 */
export async function renameCollection(
  definition: CollectionDefinition,
  name: string,
  all: readonly CollectionDefinition[],
): Promise<CollectionDefinition> {
  const folder = await moveFolder(definition, name, all)
  const moved = { ...definition, folder }
  if (folder !== definition.folder) await saveCollection(moved)

  const next = { ...moved, name }
  const renamed: string[] = []
  let last = ''
  try {
    for (last of await entriesOnDisk(moved)) {
      await notesController.rewrite(last, (text) => {
        const named = renameEntryCollection(text, definition, name)
        return folder === definition.folder ? named : moveEntryCoverPaths(definition, named, definition.folder, folder)
      })
      renamed.push(last)
    }
    await saveCollection(next)
    return next
  } catch (error) {
    console.error('[Collections] Could not rename the collection:', error)
    for (const path of renamed)
      await notesController
        .rewrite(path, (text) => renameEntryCollection(text, next, definition.name))
        .catch((failure: unknown) => console.error('[Collections] Could not take the new name back:', failure))
    const what = renamed.includes(last) || !last ? 'It' : noteBaseName(last)
    throw new Error(`${what} could not be saved, so the collection keeps its name`, { cause: error })
  }
}
