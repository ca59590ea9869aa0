export { AttachmentCodec } from './attachment-codec.ts'
export { FileCodec, FoundationFileError, type FileItemHeader, type OpenedFile } from './file-codec.ts'
export type { ChangeReference, ItemCapture, ItemIdentity, PutCapture } from './item-capture.ts'
export { ENVELOPE_OVERHEAD } from './item-sealing.ts'
export { RecordCodec } from './record-codec.ts'
export {
  canonicalRecordJson,
  compareFieldEntries,
  mergeRecords,
  nextRecord,
  recordRowValues,
  recordsEqual,
  validateRecord,
  type FieldEntry,
  type RecordDocument,
  type RowValues,
} from './record-document.ts'
export type { RecordValue } from './record-schemas.ts'
export { referenceOf, type StateEnvelopeHeader } from './state-envelope-codec.ts'
