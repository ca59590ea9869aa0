import { readFrontMatterTexts, writeFrontMatterKeys, yamlScalar } from '#shared/markdown/index.ts'
import { collectionImagePath, noteBaseName } from '#shared/paths/index.ts'
import { safeFileName } from '#shared/paths/safe-file-name.ts'
import type {
  CollectionDefinition,
  CollectionEntry,
  CollectionEntryInput,
  CollectionEntryPatch,
  ParsedFieldValue,
} from './collection-types.ts'
import { formatFieldValue, formatLink, linkTarget, readFieldValue, valueText } from './field-values.ts'
import { matchText } from './match-text.ts'

type YamlEntry = [key: string, yaml: string | undefined]
type NamedDefinition = Pick<CollectionDefinition, 'id' | 'name'>

const collectionNames = (raw: unknown): string[] => (Array.isArray(raw) ? raw : [raw]).map(valueText).filter(Boolean)

const isNameOf = ({ id, name }: NamedDefinition, written: string): boolean =>
  written.toLowerCase() === name.toLowerCase() || written.toLowerCase() === id

/** Null for a note that belongs to no or another collection. */
export function readCollectionEntry(
  definition: CollectionDefinition,
  path: string,
  text: string,
): CollectionEntry | null {
  const said = readFrontMatterTexts(text)
  const collections = collectionNames(said.collection)
  if (!collections.some((name) => isNameOf(definition, name))) return null
  return {
    path,
    name: valueText(said.name) || noteBaseName(path),
    cover: collectionImagePath(definition, linkTarget(said.cover)) || null,
    values: Object.fromEntries(
      definition.fields.map((field) => {
        const read = readFieldValue(field, said[field.key])
        const isImage = field.type === 'image' && typeof read.value === 'string'
        return [field.key, isImage ? { ...read, value: collectionImagePath(definition, String(read.value)) } : read]
      }),
    ),
    collections,
  }
}

/** The text of a new entry's note. */
export function buildEntryNote(
  definition: CollectionDefinition,
  { name, cover, values }: CollectionEntryInput,
): string {
  const entries: YamlEntry[] = [
    ['collection', yamlScalar(definition.name)],
    ['name', yamlScalar(name.trim())],
    ['cover', cover ? formatLink(cover) : undefined],
    ...definition.fields.map((field): YamlEntry => [field.key, formatFieldValue(field, values[field.key])]),
  ]
  const sections = definition.sections.map((section) => `## ${section}\n\n`)
  return writeFrontMatterKeys(`\n${sections.join('\n')}`, entries)
}

/** Changes only the lines of what the patch names. */
export function patchEntryNote(definition: CollectionDefinition, text: string, patch: CollectionEntryPatch): string {
  const { name, cover, values = {} } = patch
  const entries: YamlEntry[] = []
  if (name !== undefined) entries.push(['name', yamlScalar(name.trim())])
  if (cover !== undefined) entries.push(['cover', cover ? formatLink(cover) : undefined])
  for (const [key, value] of Object.entries(values)) {
    const field = definition.fields.find((other) => other.key === key)
    if (field) entries.push([key, formatFieldValue(field, value)])
  }
  return writeFrontMatterKeys(text, entries)
}

export function renameEntryCollection(text: string, definition: NamedDefinition, newName: string): string {
  const names = collectionNames(readFrontMatterTexts(text).collection)
  if (!names.some((name) => isNameOf(definition, name))) return text
  const written = [...new Set(names.map((name) => yamlScalar(isNameOf(definition, name) ? newName : name)))]
  return writeFrontMatterKeys(text, [['collection', written.length > 1 ? `[${written.join(', ')}]` : written[0]]])
}

/** For a collection whose folder got another name: the entry's images are in it. */
export function moveEntryCoverPaths(definition: CollectionDefinition, text: string): string {
  const said = readFrontMatterTexts(text)
  const images = definition.fields.filter(({ type }) => type === 'image').map(({ key }) => key)
  const moved = ['cover', ...images].flatMap((key): YamlEntry[] => {
    const target = linkTarget(said[key])
    const moved = collectionImagePath(definition, target)
    return moved === target ? [] : [[key, formatLink(moved)]]
  })
  return writeFrontMatterKeys(text, moved)
}

/** A title of signs only, such as "!!!", is compared as it is. */
const nameKey = (name: string) => matchText(name) || name.trim().toLowerCase()

const entryMatchKey = (
  { matchKey }: Pick<CollectionDefinition, 'matchKey'>,
  name: string,
  values: CollectionEntryInput['values'] | Record<string, ParsedFieldValue>,
): string =>
  [
    nameKey(name),
    ...matchKey.map((key) => {
      const value = values[key]
      const isParsed = typeof value === 'object' && value !== null && 'value' in value
      return matchText(valueText(isParsed ? value.value : value))
    }),
  ].join('|')

export function findDuplicateEntry(
  definition: CollectionDefinition,
  existing: readonly CollectionEntry[],
  { name, values }: CollectionEntryInput,
): CollectionEntry | undefined {
  const key = entryMatchKey(definition, name, values)
  return existing.find((entry) => entryMatchKey(definition, entry.name, entry.values) === key)
}

/** The title of the entry's note; a dot at its start would hide it. */
export function entryNoteTitle({ matchKey }: CollectionDefinition, { name, values }: CollectionEntryInput): string {
  const title = safeFileName(name.trim().replace(/(?<!\s)\s*:\s*/g, ' - ')).replace(/^[.\s]+/, '') || 'Untitled'
  return matchKey.includes('year') && typeof values.year === 'number' ? `${title} (${values.year})` : title
}
