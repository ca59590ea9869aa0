export {
  copyFolderRecursive,
  FileImportService,
  splitExtension,
  type ImportFiles,
  type ImportResult,
} from './file-import-service.ts'
