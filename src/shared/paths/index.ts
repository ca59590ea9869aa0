export { attachmentFolderFor } from './attachment-folder.ts'

export {
  addDaysToDate,
  dateFromToday,
  DAY_MS,
  daysBetween,
  localDateKey,
  parseLocalDate,
  todayDateString,
  WEEKDAY_NAMES,
  weekdayIndex,
} from './date-keys.ts'

export {
  DAILY_NOTE_FORMATS,
  dailyNoteDateResolver,
  dailyNotesFolderName,
  DEFAULT_DAILY_NOTE_FORMAT,
  DEFAULT_DAILY_NOTES_FOLDER,
  formatDailyNoteName,
  parseDailyNoteName,
} from './daily-notes.ts'

export {
  getFileType,
  getMimeType,
  HIDDEN_NAME,
  isBoardPath,
  isDrawingPath,
  isLockedFilePath,
  isMarkdownNotePath,
  isNoteLikePath,
  isProtectionManifestPath,
  isVaultContentFile,
  LOCKED_FILE_MESSAGE,
  LOCKED_FILE_SUFFIX,
  NOTE_FILE_SUFFIXES,
  noteFileSuffix,
  PROTECTED_FOLDER_MANIFEST_NAME,
  PROTECTION_MANIFEST_SUFFIX,
  stripLockedSuffix,
  VAULT_MEDIA_SUFFIXES,
  type AttachmentKind,
} from './file-kinds.ts'

export {
  deduplicateFilename,
  forwardSlashPath,
  noteBaseName,
  pathBaseName,
  pathDirName,
  withoutNoteSuffix,
} from './path-text.ts'

export { safeFileName } from './safe-file-name.ts'

export {
  assertNoPortableCollisions,
  assertPortableSyncPath,
  foldPathText,
  normalizeRootedSyncPath,
  normalizeSyncPath,
  pathIdentityKey,
  toAbsoluteVaultPath,
  toVaultRelativePath,
} from './sync-path.ts'

export {
  canonicalizeVaultPath,
  checkBindingPathConflict,
  comparePaths,
  isWindowsStylePath,
  parseScopedVaultPath,
  parseVaultPath,
  type BindingPathConflict,
  type ParsedVaultPath,
  type PathRelation,
  type ScopedVaultPath,
} from './vault-path.ts'
