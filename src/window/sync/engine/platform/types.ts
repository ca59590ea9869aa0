import type { TransactionScope } from '#shared/database/index.ts'
import type { FileApi } from '#shared/files/index.ts'
import type { RegistryEntry, SyncBinding, SyncRoot } from '#shared/sync/binding/index.ts'
import type {
  AppMove,
  AttachmentLink,
  AttachmentSource,
  AttachmentState,
  AttachmentTarget,
  NoteTransition,
  RecordChange,
  RecordKind,
  RecordRow,
} from '#shared/sync/projections.ts'
import type { ProtocolLimits } from '../protocol/index.ts'

export interface JournalConnection {
  db: TransactionScope
  close(): Promise<void>
}

/** The bindings of this device. */
export interface RegistryCatalogue {
  list(): Promise<RegistryEntry[]>
  find(bindingId: string): Promise<RegistryEntry | null>
  /** Returns what is stored if the binding exists already. */
  allocate(binding: SyncBinding, root: SyncRoot): Promise<RegistryEntry>
  markReady(bindingId: string): Promise<RegistryEntry>
  retire(bindingId: string): Promise<void>
}

export interface RegistryHandle {
  catalogue: RegistryCatalogue
  close(): Promise<void>
}

/** The files of one folder. Nothing can be overwritten, and only empty and recovery folders deleted. */
export interface FileAccessHandle {
  /** Other code may change the files between two calls. */
  fs: FileApi
  /** Runs work that has the folder to itself. It must use the files that it is given. */
  exclusive<Result>(work: (files: FileApi) => Result | Promise<Result>): Promise<Result>
  close(): Promise<void>
}

/** Stores one text, encrypted with the system's keyring. */
export interface SecretStore {
  read(): Promise<string | null>
  write(secret: string): Promise<void>
  remove(): Promise<void>
}

export interface AttachmentPort {
  sources(limit: number): Promise<AttachmentSource[]>
  links(limit: number): Promise<AttachmentLink[]>
  enroll(itemId: string, source: AttachmentSource, state: AttachmentState): Promise<void>
  /** Like `project`, returns whether the index has changed. */
  apply(
    itemId: string,
    revision: number,
    state: AttachmentState | null,
    target: AttachmentTarget | null,
  ): Promise<boolean>
  project(itemId: string, target: AttachmentTarget | null): Promise<boolean>
}

export interface RecordPort {
  changes(limit: number): Promise<RecordChange[]>
  /** Returns the titles of captures that are too long to be sent. */
  leftOut(): Promise<string[]>
  observed(kind: RecordKind, key: string, digest: string): Promise<void>
  apply(kind: RecordKind, key: string, row: RecordRow | null): Promise<'applied' | 'local_changed'>
}

export interface AppMovePort {
  /** Renames a file or folder as the user would. Paths are absolute, as the window knows them. */
  rename(from: string, to: string): Promise<void>
  pending(): Promise<AppMove[]>
  applied(id: string): Promise<void>
  acknowledge(ids: string[]): Promise<void>
}

export interface NotePort {
  /** Returns the paths of all notes in the index. */
  paths(): Promise<string[]>
  prepare(change: NoteTransition): Promise<void>
  cancel(id: string): Promise<void>
  /** Also notifies the window. */
  commit(id: string): Promise<NoteTransition>
  /** A deleted note lives on as a protected one in another folder, so nothing may keep its words. */
  protected(source: string, target: string): Promise<void>
}

/** Everything that the engine needs from outside the window. */
export interface FoundationPlatform {
  /** The identity is that of a binding, or of the account gate. */
  openDatabase(identity: string): Promise<JournalConnection>
  openRegistry(): Promise<RegistryHandle>
  inspectRoot(path: string): Promise<SyncRoot>
  openFiles(root: SyncRoot): Promise<FileAccessHandle>
  storage: SecretStore
  openAttachments(bindingId: string, root: string): AttachmentPort
  openRecords(bindingId: string, root: string): RecordPort
  openAppMoves(bindingId: string, root: string): AppMovePort
  openNotes(bindingId: string, root: string): NotePort
  newId(): string
  fetch: typeof fetch
  limits: ProtocolLimits
}
