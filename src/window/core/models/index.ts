export {
  lifecycleBucketOf,
  NoteModel,
  type LifecycleBucket,
  type NoteInput,
  type NoteRow,
} from '#shared/database/index.ts'
export { backlinkModel, type BacklinkRow, type NoteLink } from './backlink-model.ts'
export {
  fileNameOf,
  findProtectedFolder,
  isAtOrBelow,
  isBrainPath,
  isDrawingPath,
  isInsideProtectedFolder,
  isMarkdownPath,
  isNoteFilePath,
  isProtectedFilePath,
  isProtectedFolderManifestPath,
  isVaultContentPath,
  LOCKED_FILE_NOTICE,
  normalizePath,
  noteSuffixOf,
  noteTitleOf,
  parentPathOf,
  PROTECTED_FILE_SUFFIX,
  PROTECTED_FOLDER_MANIFEST,
  sanitizeNoteTitle,
  stripKnownNoteSuffix,
  stripLockedSuffix,
} from './note-paths.ts'
export { SearchModel, type ContentSearchHit, type TitleSearchHit } from './search-model.ts'
export { tagModel, type AutoTagCount, type ManualTagCount, type TagCount } from './tag-model.ts'
