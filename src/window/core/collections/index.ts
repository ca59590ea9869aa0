export { collectionsController } from './collections-controller.ts'
export { displayFieldValue, ratingMax, readFieldValue } from './field-values.ts'
export { useCollections } from './use-collections.ts'
export { COLLECTION_TEMPLATES } from './collection-templates.ts'
export {
  COLLECTION_FIELD_TYPES,
  type AddEntryResult,
  type CollectionDefinition,
  type CollectionEntry,
  type CollectionEntryInput,
  type CollectionEntryPatch,
  type CollectionField,
  type CollectionFieldType,
  type CollectionLookupAnswer,
  type CollectionLookupResult,
  type CollectionsController,
  type CollectionsData,
  type CollectionTemplate,
  type FieldValue,
  type ParsedFieldValue,
  type ShelfPlace,
} from './collection-types.ts'
