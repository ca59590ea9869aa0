export { CreateFreshVaultService } from './create-fresh-vault-service.ts'
export { FileImportService } from './file-import-service.ts'
export { FolderService } from './folder-service.ts'
export { NoteFileService } from './note-file-service.ts'
