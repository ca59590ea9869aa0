export { copyArguments, FILE_OPERATIONS, type FileApi, type FileOperation } from './file-api.ts'
export {
  copyFolderRecursive,
  FileImportService,
  splitExtension,
  type ImportFiles,
  type ImportResult,
} from './file-import-service.ts'
export { FileWorkSession } from './file-work-session.ts'
