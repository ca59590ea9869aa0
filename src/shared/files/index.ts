export { copyArguments, type FileApi } from './file-api.ts'
export { FileImportService, type ImportFiles, type ImportResult } from './file-import-service.ts'
export { type FileTrouble, fileTrouble } from './file-trouble.ts'
export { FileWorkSession } from './file-work-session.ts'
