import { withoutClosingSlashes } from '#shared/paths/index.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { appStore } from '../workspace/app-store.ts'
import { parseCollectionDefinition, serializeCollectionDefinition } from './collection-definition.ts'
import type { CollectionDefinition } from './collection-types.ts'

const FOLDER = '.yorv/collections'
const SUFFIX = /\.json$/i

/** Collections name their files relative to the vault. */
export function inVault(path: string): string {
  const { vaultPath } = appStore.getState()
  if (!vaultPath) throw new Error('No vault is open')
  return `${withoutClosingSlashes(vaultPath)}/${path}`
}

const definitionPath = ({ id }: CollectionDefinition) => inVault(`${FOLDER}/${id}.json`)

async function listDefinitionFiles() {
  const { fs } = getRuntime().adapters
  const folder = inVault(FOLDER)
  if (!(await fs.exists(folder))) return []
  const files = await fs.readdir(folder)
  return files.filter(({ name, isDirectory }) => !isDirectory && SUFFIX.test(name))
}

/**
 * Returns the ids of all files in the folder. Files without a valid collection count, too, since one of a later version
 * must not be overwritten.
 */
export async function takenCollectionIds(): Promise<string[]> {
  const files = await listDefinitionFiles()
  return files.map(({ name }) => name.replace(SUFFIX, ''))
}

/** Oldest first; files that hold no collection are passed over. */
export async function loadCollections(): Promise<CollectionDefinition[]> {
  const files = await listDefinitionFiles()
  if (!files.length) return []
  const texts = await getRuntime().adapters.fs.readFiles(files.map(({ path }) => path))
  return texts
    .flatMap((text, at) => {
      const definition = text === null ? null : parseCollectionDefinition(text)
      // Copies that a sync has left beside the file are none.
      return definition?.id === files[at]!.name.replace(SUFFIX, '') ? [definition] : []
    })
    .sort((one, other) => (one.createdAt < other.createdAt ? -1 : Number(one.createdAt > other.createdAt)))
}

export const saveCollection = (definition: CollectionDefinition): Promise<void> =>
  getRuntime().adapters.fs.writeFile(definitionPath(definition), serializeCollectionDefinition(definition))

export const deleteCollectionFile = (definition: CollectionDefinition): Promise<void> =>
  getRuntime().adapters.fs.deleteFile(definitionPath(definition))
