export { copyArguments, type FileApi } from './file-api.ts'
export { FileImportService, type ImportFiles, type ImportResult } from './file-import-service.ts'
export { type FileTrouble, fileTrouble, TROUBLE_TEXTS, withoutSystemCall } from './file-trouble.ts'
export { FileWorkSession } from './file-work-session.ts'
