import type { CatalogueProvider } from '#shared/channels/index.ts'
import { freeName } from '#shared/paths/index.ts'
import { safeFileName } from '#shared/paths/safe-file-name.ts'
import {
  COLLECTION_FIELD_TYPES,
  type CollectionDefinition,
  type CollectionField,
  type CollectionTemplate,
} from './collection-types.ts'
import { collectionSlug } from './match-text.ts'

const LONGEST_FOLDER_NAME = 80
/** Every entry has them. */
const RESERVED_KEYS = ['collection', 'name', 'cover']
const PROVIDERS: readonly unknown[] = ['wikipedia-film', 'openlibrary', 'itunes-podcast'] satisfies CatalogueProvider[]

/** A new id, which becomes the name of a file. */
export function uniqueCollectionId(name: string, taken: Iterable<string>): string {
  const ids = new Set(taken)
  const id = collectionSlug(name)
  return freeName(
    id,
    (count) => `${id}-${count + 1}`,
    (free) => ids.has(free),
  )
}

/** Without dots at its start, which would hide the folder or name another one. */
const collectionFolderName = (name: string): string =>
  safeFileName(name.trim().replace(/\s+/g, ' ').slice(0, LONGEST_FOLDER_NAME)).replace(/^[.\s]+/, '') || 'Collection'

export const collectionFolderForRename = (folder: string, name: string): string =>
  folder.slice(0, folder.lastIndexOf('/') + 1) + collectionFolderName(name)

export const buildCollectionDefinition = (
  template: CollectionTemplate,
  id: string,
  name: string,
  now: Date,
): CollectionDefinition => ({
  version: 1,
  id,
  name,
  template: template.id,
  icon: template.icon,
  folder: `Collections/${collectionFolderName(name)}`,
  fields: structuredClone(template.fields),
  matchKey: [...template.matchKey],
  sections: [...template.sections],
  provider: template.provider,
  unique: true,
  onDashboard: true,
  createdAt: now.toISOString(),
})

export const serializeCollectionDefinition = (definition: CollectionDefinition): string =>
  `${JSON.stringify(definition, null, 2)}\n`

const isText = (value: unknown): value is string => typeof value === 'string'
const texts = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : [])

function isField(value: unknown): value is CollectionField {
  const { key, label, type, options } = Object(value) as Record<string, unknown>
  return (
    isText(key) &&
    isText(label) &&
    (COLLECTION_FIELD_TYPES as readonly unknown[]).includes(type) &&
    (options === undefined || (Array.isArray(options) && options.every(isText))) &&
    !RESERVED_KEYS.includes(key)
  )
}

/** Null for a path that leads elsewhere, or to the vault itself. */
function safeFolder(folder: string): string | null {
  const names = folder.split(/[\\/]/).filter((name) => name && name !== '.')
  return names.length && !names.includes('..') ? names.join('/') : null
}

function readProvider(provider: unknown): CatalogueProvider | null {
  // Old files contain this earlier name of the provider.
  if (provider === 'itunes-movie') return 'wikipedia-film'
  return PROVIDERS.includes(provider) ? (provider as CatalogueProvider) : null
}

/** Null for a file that is no collection. */
export function parseCollectionDefinition(text: string): CollectionDefinition | null {
  let file: Record<string, unknown>
  try {
    file = Object(JSON.parse(text)) as Record<string, unknown>
  } catch {
    return null
  }
  const { version, id, name, folder, fields } = file
  if (version !== 1 || !isText(id) || !isText(name) || !isText(folder) || !Array.isArray(fields)) return null
  const entryFolder = safeFolder(folder)
  // The id names a file.
  if (!id || /[\\/]|\.\./.test(id) || !entryFolder) return null
  const formerFolders = texts(file.formerFolders).flatMap((former) => safeFolder(former) ?? [])
  return {
    version,
    id,
    name,
    template: isText(file.template) ? file.template : 'custom',
    icon: isText(file.icon) ? file.icon : 'book',
    folder: entryFolder,
    ...(formerFolders.length && { formerFolders }),
    fields: fields.filter(isField),
    matchKey: texts(file.matchKey),
    sections: texts(file.sections),
    provider: readProvider(file.provider),
    unique: file.unique !== false,
    onDashboard: file.onDashboard !== false,
    createdAt: isText(file.createdAt) ? file.createdAt : '1970-01-01T00:00:00.000Z',
  }
}
