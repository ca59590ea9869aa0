import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { getSyncStateRow, upsertSyncStateRow } from '../ground/index.ts'
import { conflictCopyName } from './conflict-copy-name.ts'
import { conflictStore } from './index.ts'
import type { ConflictVersions } from '#shared/sync/service/index.ts'
import type { ConflictOptions } from './types.ts'

const ORIGINAL = '/notes/a.md'
const COPY = conflictCopyName(ORIGINAL, Date.UTC(2024, 4, 1, 10, 20, 30))

/** A note of this device, with the cloud's version in a copy beside it. */
async function conflict({ tracked = true } = {}) {
  const vault = tempFolder()
  const db = createCallbackDb(getTransactionScope(openIndexDatabase(join(tempFolder(), 'index.db')).getDb()))
  const binding = { localVaultPath: vault, remoteVaultId: 'cloud' }
  const files = createRootFileAccess(vault)
  mkdirSync(join(vault, 'notes'))
  const write = (path: string, text: string) => writeFileSync(join(vault, path), text)
  write(ORIGINAL, 'mine')
  write(COPY, 'theirs')
  const row = {
    file_path: ORIGINAL,
    vault_id: 'cloud',
    blob_id: 'blob',
    local_version: 3,
    remote_version: 3,
    local_hash: 'hash',
    last_synced_at: 1,
    sync_status: 'synced' as const,
    wrapped_dek: null,
    remote_head: null,
    ancestor_content: null,
  }
  if (tracked) await upsertSyncStateRow(db, row)
  const both = { originalPath: ORIGINAL, conflictCopyPath: COPY, originalKept: 'local', fileKind: 'text' } as const
  await conflictStore.record(db, binding, [both])
  const list = () => conflictStore.listReviewable(db, files, binding)
  const id = (await list())[0]!.id
  return {
    id,
    list,
    write,
    remove: (path: string) => rmSync(join(vault, path)),
    /** Looks at the versions before choosing, unless these are given. */
    async resolve(choice: 'mine' | 'theirs' | 'both', options?: ConflictOptions, seen?: ConflictVersions) {
      const versions = seen ?? (await conflictStore.detail(db, files, binding, id)).versions
      return conflictStore.resolve(db, files, binding, id, choice, versions, options)
    },
    detail: () => conflictStore.detail(db, files, binding, id),
    recordAgain: () => conflictStore.record(db, binding, [both], { resolvedAsBoth: true }),
    notes: () =>
      Object.fromEntries(
        [ORIGINAL, COPY].flatMap((path) =>
          existsSync(join(vault, path)) ? [[path, readFileSync(join(vault, path), 'utf8')]] : [],
        ),
      ),
    leftovers: () => readdirSync(join(vault, '.yorv/conflict-resolutions')),
    row: () => getSyncStateRow(db, ORIGINAL, 'cloud'),
  }
}

const STEPS = [
  'journal_prepared',
  'original_quarantined',
  'result_published',
  'result_state_persisted',
  'resolution_committed',
  'conflict_copy_deleted',
  'artifacts_deleted',
]

test.each(STEPS)('a choice that a crash cut off after %s is carried out by the next one who looks', async (step) => {
  const { resolve, list, notes, leftovers, row } = await conflict()
  const fault = async (reached: string) => {
    if (reached === step) throw new Error('The program has ended.')
  }
  await expect(resolve('theirs', { fault })).rejects.toThrow('The program has ended.')
  expect(await list()).toEqual([])
  expect(notes()).toEqual({ [ORIGINAL]: 'theirs' })
  expect(leftovers()).toEqual([])
  // The hash stays the one of the cloud's version, so that the choice is sent.
  expect(await row()).toMatchObject({ local_version: 4, local_hash: 'hash', sync_status: 'pending_upload' })
})

test('a note that was edited after the choice stays, and the user chooses again', async () => {
  const { resolve, write, notes, detail, list, leftovers } = await conflict()
  const fault = async (step: string) => {
    if (step === 'journal_prepared') write(ORIGINAL, 'edited')
  }
  await expect(resolve('theirs', { fault })).rejects.toThrow('This file changed after your choice.')
  expect(notes()).toEqual({ [ORIGINAL]: 'edited', [COPY]: 'theirs' })
  expect(await detail()).toMatchObject({
    mineContent: 'edited',
    theirsContent: 'theirs',
    recoveryReason: expect.stringContaining('the earlier versions are preserved'),
  })
  await resolve('mine')
  expect(notes()).toEqual({ [ORIGINAL]: 'edited' })
  expect(await list()).toEqual([])
  expect(leftovers()).toHaveLength(1)
})

test.each([
  [ORIGINAL, 'mine'],
  [COPY, 'theirs'],
  [ORIGINAL, 'theirs'],
] as const)('a change of %s since the review is not erased by the choice "%s"', async (path, choice) => {
  const { resolve, write, notes, detail, leftovers } = await conflict()
  const { versions } = await detail()
  write(path, 'edited')
  const before = notes()
  await expect(resolve(choice, {}, versions)).rejects.toThrow('has changed since you looked')
  expect([notes(), leftovers()]).toEqual([before, []])
  await resolve(choice)
  expect(Object.keys(notes())).toEqual([ORIGINAL])
})

test('without a sync identity only both versions can be kept, and nothing is left that stops a run', async () => {
  const { resolve, notes, list } = await conflict({ tracked: false })
  await expect(resolve('mine')).rejects.toThrow('The original sync identity is missing.')
  expect(await list()).toHaveLength(1)
  await resolve('both')
  expect(notes()).toEqual({ [ORIGINAL]: 'mine', [COPY]: 'theirs' })
  expect(await list()).toEqual([])
  await expect(resolve('mine')).rejects.toThrow('That conflict is no longer available.')
})

test('versions that were both kept without asking wait for a look, until one of them is gone', async () => {
  const { recordAgain, list, resolve, notes, id } = await conflict()
  await recordAgain()
  expect(await list()).toMatchObject([{ id, status: 'resolved', resolution: 'both', reviewedAt: null }])
  await resolve('mine')
  expect(notes()).toEqual({ [ORIGINAL]: 'mine' })

  for (const path of [COPY, ORIGINAL]) {
    const other = await conflict()
    other.remove(path)
    expect(await other.list()).toEqual([])
    await expect(other.resolve('mine')).rejects.toThrow('no longer available')
  }
})
