import { ENGINE_LIMITS } from '../protocol/index.ts'
import { openFiles } from './files.ts'
import { inspectRoot, openDatabase, openRegistry, requireBridge } from './journals.ts'
import { openAppMoves, openAttachments, openNotes, openRecords } from './ports.ts'
import type { FoundationPlatform, SecretStore } from './types.ts'

const secretBridge = () => requireBridge('secure_storage_unavailable')

const storage: SecretStore = {
  read: async () => secretBridge().foundationSecretRead(),
  write: async (secret) => secretBridge().foundationSecretWrite(secret),
  remove: async () => secretBridge().foundationSecretRemove(),
}

export const createFoundationPlatform = (): FoundationPlatform => ({
  openDatabase,
  openRegistry,
  inspectRoot,
  openFiles,
  storage,
  openAttachments,
  openRecords,
  openAppMoves,
  openNotes,
  newId: () => crypto.randomUUID(),
  fetch: (...request) => fetch(...request),
  limits: { ...ENGINE_LIMITS },
})
