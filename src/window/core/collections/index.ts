export { collectionsController } from './collections-controller.ts'
export { displayFieldValue, ratingMax, readTypedValue } from './field-values.ts'
export { useCollections } from './use-collections.ts'
export { COLLECTION_TEMPLATES } from './collection-templates.ts'
export type {
  CollectionDefinition,
  CollectionEntry,
  CollectionEntryPatch,
  CollectionField,
  CollectionLookupAnswer,
  CollectionLookupResult,
  CollectionTemplate,
  FieldValue,
  ParsedFieldValue,
  ShelfPlace,
} from './collection-types.ts'
