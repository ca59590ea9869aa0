export { attachmentFolderFor } from './attachment-folder.ts'

export { collectionAfterMove, collectionImagePath, type CollectionFolders } from './collection-folder.ts'

export {
  addDaysToDate,
  dateFromToday,
  DAY_MS,
  daysBetween,
  localDateKey,
  hasPassed,
  parseLocalDate,
  todayDateString,
  WEEKDAY_NAMES,
} from './date-keys.ts'

export {
  DAILY_NOTE_FORMATS,
  type DailyNotePlace,
  dailyNoteDateResolver,
  dailyNotesFolderName,
  DEFAULT_DAILY_NOTE_FORMAT,
  DEFAULT_DAILY_NOTES_FOLDER,
  formatDailyNoteName,
  parseDailyNoteName,
} from './daily-notes.ts'

export {
  filesLockedBelow,
  getFileType,
  getMimeType,
  HIDDEN_NAME,
  isBoardPath,
  isDrawingPath,
  isImagePath,
  isLockedFilePath,
  isMarkdownNotePath,
  isNoteLikePath,
  isPdfPath,
  isProtectionManifestPath,
  isVaultContentFile,
  otherFormPath,
  LOCKED_FILE_MESSAGE,
  LOCKED_FILE_SUFFIX,
  noteFileSuffix,
  PROTECTED_FOLDER_MANIFEST_NAME,
  splitFileName,
  stripLockedSuffix,
  VAULT_MEDIA_SUFFIXES,
} from './file-kinds.ts'

export {
  deduplicateFilename,
  forwardSlashPath,
  isAtOrBelow,
  isBelow,
  noteBaseName,
  pathAfterMove,
  pathAfterMoves,
  pathBaseName,
  pathBelow,
  pathDirName,
  withExtension,
  withoutClosingSlashes,
  withoutNoteSuffix,
} from './path-text.ts'

export { fittingStem } from './fitting-stem.ts'

export { freeName, takeFreeName, unlessTaken } from './free-name.ts'

export { isNameTaken } from './name-taken.ts'

export {
  assertNoPortableCollisions,
  assertPortableSyncPath,
  foldPathText,
  normalizeSyncPath,
  pathIdentityKey,
  toAbsoluteVaultPath,
  toVaultRelativePath,
} from './sync-path.ts'

export { canonicalizeVaultPath, checkBindingPathConflict, comparePaths, parseVaultPath } from './vault-path.ts'
