import type { CatalogueProvider, CatalogueResult } from '#shared/channels/index.ts'
import type { CollectionFolders } from '#shared/paths/index.ts'

export const COLLECTION_FIELD_TYPES = [
  'text',
  'number',
  'rating',
  'date',
  'choice',
  'tags',
  'boolean',
  'url',
  'note',
  'image',
] as const
type CollectionFieldType = (typeof COLLECTION_FIELD_TYPES)[number]

export interface CollectionField {
  /** The key in the notes' front matter. */
  key: string
  label: string
  type: CollectionFieldType
  /** The options of a choice field. */
  options?: string[]
  /** A choice that is offered while an entry is being added. */
  quick?: boolean
  card?: boolean
  /** The highest rating. */
  max?: number
  /** Ratings may be halves. */
  halves?: boolean
  /** Shown after a number. */
  unit?: string
}

/** A shelf of notes with the same fields, stored in the vault as one JSON file. */
export interface CollectionDefinition extends CollectionFolders {
  version: 1
  /** This is also the name of the collection's file. */
  id: string
  name: string
  template: string
  icon: string
  /** The folder of the entries, relative to the vault. */
  folder: string
  fields: CollectionField[]
  /** Fields that, with the name, make two entries duplicates. */
  matchKey: string[]
  /** Headings of every new entry. */
  sections: string[]
  provider: CatalogueProvider | null
  /** Duplicates are rejected. */
  unique: boolean
  onDashboard: boolean
  createdAt: string
}

export interface CollectionTemplate extends Pick<
  CollectionDefinition,
  'id' | 'name' | 'icon' | 'fields' | 'matchKey' | 'sections' | 'provider'
> {
  description: string
  searchHint: string
}

export type FieldValue = string | number | boolean | string[] | null

export interface ParsedFieldValue {
  /** Null, or an empty list of tags, if the field has no value. */
  value: FieldValue
  /** What the note says, where that is no value of the field's type. */
  invalid?: string
}

export interface CollectionEntry {
  path: string
  name: string
  /** The path of an image in the vault, or an address. */
  cover: string | null
  /** Contains one value for each field of the collection. */
  values: Record<string, ParsedFieldValue>
  /** The names of all collections that the note belongs to. */
  collections: string[]
}

/** An entry before it has a note. */
export interface CollectionEntryInput {
  name: string
  cover: string | null
  values: Record<string, FieldValue | undefined>
}

/** A change of one of these fields. Null or '' removes a value from the note. */
export interface CollectionEntryPatch {
  name?: string
  cover?: string | null
  values?: Record<string, FieldValue | undefined>
}

export type CollectionLookupResult = CatalogueResult
export interface CollectionLookupAnswer {
  results: CollectionLookupResult[]
  /** To be shown. */
  error?: string
}

type AddEntryResult = { status: 'added'; path: string } | { status: 'duplicate'; entry: CollectionEntry }

/** The screen that shows the entries. */
export type ShelfPlace = 'today' | 'collections'

/** What screens do with collections. An error that it throws can be shown as it is. */
export interface CollectionsController {
  /** Oldest first. */
  loadCollections(): Promise<CollectionDefinition[]>
  createCollection(template: string, name?: string): Promise<CollectionDefinition>
  updateCollection(
    definition: CollectionDefinition,
    changes: Partial<Pick<CollectionDefinition, 'name' | 'unique'>>,
  ): Promise<CollectionDefinition>
  deleteCollection(definition: CollectionDefinition, options: { withEntries: boolean }): Promise<void>

  /** Newest first. */
  loadEntries(definition: CollectionDefinition): Promise<CollectionEntry[]>
  /** Never throws. */
  lookup(definition: CollectionDefinition, query: string): Promise<CollectionLookupAnswer>
  draftFrom(
    definition: CollectionDefinition,
    result: CollectionLookupResult | null,
    name: string,
    quickValues: CollectionEntryInput['values'],
  ): CollectionEntryInput
  addEntry(
    definition: CollectionDefinition,
    input: CollectionEntryInput,
    options: { coverUrl?: string | null; source: 'search' | 'manual'; existing: readonly CollectionEntry[] },
  ): Promise<AddEntryResult>
  updateEntry(definition: CollectionDefinition, entry: CollectionEntry, patch: CollectionEntryPatch): Promise<void>
  /** Fills in what the entry lacks. `entries` are all of the collection. */
  applyLookup(
    definition: CollectionDefinition,
    entry: CollectionEntry,
    result: CollectionLookupResult,
    entries: readonly CollectionEntry[],
  ): Promise<{ cover: boolean }>
  deleteEntry(
    definition: CollectionDefinition,
    entry: CollectionEntry,
    entries: readonly CollectionEntry[],
    options?: { silent?: boolean },
  ): Promise<void>
  openEntry(entry: CollectionEntry): void
  /** The address for an <img>. */
  loadCoverSrc(cover: string | null): string | null

  lensViewed(collections: number): void
  quickAddOpened(definition: CollectionDefinition, from: 'shelf' | 'lens'): void
  shelfEntryOpened(definition: CollectionDefinition, from: ShelfPlace): void
}

/** What `useCollections` returns. */
export interface CollectionsData {
  /** Null until they are loaded. */
  defs: CollectionDefinition[] | null
  /** The entries by the ids of their collections. Collections that aren't loaded yet are missing. */
  entries: Record<string, CollectionEntry[]>
  reloadDefs(): Promise<void>
  reloadEntries(): Promise<void>
}
