import Database from 'better-sqlite3'
import { runJournalCommand } from '#main/sync-host/journals/journal-store.ts'
import { type JournalCommand, openJournalConnection } from '#shared/database/index.ts'
import { toBase64 } from '#shared/sync/base64.ts'
import { guardJournalCommand } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import type { ItemCapture, PutCapture } from '#sync/engine/codecs/item-capture.ts'
import {
  type OutgoingOperation,
  type RunToken,
  type StagedEntry,
  type StageHandle,
  SyncJournal,
} from '#sync/engine/journal/index.ts'
import {
  type ChangesPage,
  createdVaultId,
  ENGINE_LIMITS,
  type SyncChange,
  SYNC_PROTOCOL_ID,
} from '#sync/engine/protocol/index.ts'

/** A sync journal's database in memory, with the same checks as in the main process. */
export function journalDatabase(
  handle = new Database(':memory:'),
  beforeCall: (command: JournalCommand) => void = () => {},
) {
  const { db } = openJournalConnection(
    {
      async call(command) {
        beforeCall(command)
        return runJournalCommand(handle, command)
      },
      async close() {
        handle.close()
      },
    },
    guardJournalCommand,
  )
  return { db, handle }
}

/** Returns a UUID that ends with the number. */
export const testId = (number: number) => `a0000000-0000-4000-8000-${String(number).padStart(12, '0')}`

export const testBinding = {
  bindingId: testId(901),
  accountId: 'account',
  serverOrigin: 'https://sync.example',
  rootId: testId(902),
  // The cloud vault that the operation with this id creates.
  scope: { vaultId: createdVaultId(testId(900)), epoch: 1 },
}

export async function openTestJournal() {
  const { db, handle } = journalDatabase()
  return { journal: await SyncJournal.open(db, testBinding, ENGINE_LIMITS), handle }
}

/** Returns a version of a file, as if its text were encrypted. */
export function fileCapture(text: string, path = '/note.md'): PutCapture {
  return {
    kind: 'put',
    fingerprint: sha256Hex(`${path}\n${text}`),
    metadataCiphertext: toBase64(new TextEncoder().encode(path)),
    ciphertext: new TextEncoder().encode(text),
    pathClaim: { leaf: sha256Hex(path), ancestors: [] },
  }
}

export const deletion = { kind: 'delete' } as const

/** Returns the change with which another device sends the version to the cloud vault. */
export function changeOf(
  revision: number,
  itemId: string,
  version: PutCapture | typeof deletion,
  parentRevision = 0,
): SyncChange {
  const common = { revision, itemId, itemType: 'file', parentRevision, operationId: testId(10_000 + revision) } as const
  if (version.kind === 'delete') return { ...common, kind: 'delete' }
  const { ciphertext, metadataCiphertext, pathClaim } = version
  return {
    ...common,
    kind: 'put',
    ciphertextBytes: ciphertext.length,
    ciphertextSha256: sha256Hex(ciphertext),
    metadataCiphertext,
    pathClaim,
  }
}

export function pageOf(changes: SyncChange[], headRevision = changes.at(-1)!.revision): ChangesPage {
  const throughCursor = changes.at(-1)!.revision
  return {
    protocol: SYNC_PROTOCOL_ID,
    scope: testBinding.scope,
    afterCursor: throughCursor - changes.length,
    throughCursor,
    headRevision,
    minCursor: 0,
    hasMore: throughCursor < headRevision,
    changes,
  }
}

/** Returns the operation that sends the item, or null. */
export async function prepareOne(
  journal: SyncJournal,
  run: RunToken,
  itemId: string,
  operationId: string,
  candidateId: string,
): Promise<OutgoingOperation | null> {
  const [prepared] = await journal.prepare(run, [{ itemId, operationId, candidateId }])
  return prepared ? journal.pending(run, prepared.operationId) : null
}

export const acknowledgeOne = (journal: SyncJournal, run: RunToken, operationId: string, receipt: unknown) =>
  journal.acknowledge(run, [{ operationId, receipt }])

export async function stageOne(journal: SyncJournal, stage: StageHandle, entry: StagedEntry, version: ItemCapture) {
  const writer = journal.stageWriter(stage)
  await writer.add(entry, version)
  await writer.flush()
}

const decided = ({ request, requestDigest }: OutgoingOperation) => ({
  protocol: SYNC_PROTOCOL_ID,
  scope: request.scope,
  operationId: request.operationId,
  requestDigest,
})

export const accepted = (operation: OutgoingOperation, revision: number) => ({
  ...decided(operation),
  outcome: 'accepted',
  revision,
})

export const rejected = (operation: OutgoingOperation, reason: string, currentRevision = 0) => ({
  ...decided(operation),
  outcome: 'rejected',
  reason,
  currentRevision,
  requiredEpoch: reason === 'epoch_mismatch' ? 2 : 1,
})

/** Returns the change that the service makes from an accepted operation. */
export function echoOf({ request }: OutgoingOperation, revision: number): SyncChange {
  const { itemId, itemType, operationId, expectedRevision, mutation } = request
  const common = { revision, itemId, itemType, parentRevision: expectedRevision, operationId }
  if (mutation.kind === 'delete') return { ...common, kind: 'delete' }
  const { object, metadataCiphertext, pathClaim } = mutation
  if (object.kind !== 'candidate') throw new Error('The engine uploads every content')
  const { ciphertextBytes, ciphertextSha256 } = object
  return { ...common, kind: 'put', ciphertextBytes, ciphertextSha256, metadataCiphertext, pathClaim }
}
