export { onNoteChanged } from './changed-notes.ts'
export { FileSession, type Change, type FileSessionPorts, type StoredFile } from './file-session.ts'
export { createOpenFiles } from './open-files.ts'
export { notSaved, registerSession, tellFailure, tellOtherKept } from './register-session.ts'
