export { createFoundationPlatform } from './create-platform.ts'
export { repointVanishedNotes } from './repoint-vanished-notes.ts'
export type {
  AppMovePort,
  AttachmentPort,
  FileAccessHandle,
  FoundationPlatform,
  JournalConnection,
  NotePort,
  RecordPort,
  RegistryCatalogue,
  RegistryHandle,
} from './types.ts'
