import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { DAY_MS } from '#shared/paths/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase, createCallbackDb, getTransactionScope } from '../../database/index.ts'
import { listVault } from '../../indexing/list-vault.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { createSyncEligibilityPolicy, scanLocalVault } from '../ground/index.ts'
import { recordProtectionReplacement } from '../protection-replacements.ts'
import { createDeletedFiles } from './deleted-files.ts'

const START = new Date(2026, 2, 20, 12).getTime()

test('deleted files are kept for seven days, are no notes, and go when their note is protected', async () => {
  const vault = tempFolder()
  const fs = createRootFileAccess(vault)
  let now = START
  const deleted = createDeletedFiles(fs, vault, () => now)
  mkdirSync(join(vault, 'Plans'))
  for (const [path, text] of [
    ['/Plans/a.md', 'first'],
    ['/Plans/a.md', 'second'],
    ['/b.md', 'other'],
  ] as const) {
    writeFileSync(join(vault, path), text)
    await deleted.keep(join(vault, path), path)
  }
  const day = join(vault, '.yorv/sync-deleted/2026-03-20')
  const texts = readdirSync(join(day, 'Plans')).map((name) => readFileSync(join(day, 'Plans', name), 'utf8'))
  expect(texts.sort()).toEqual(['first', 'second'])

  const listed: string[] = []
  await listVault(vault, [], ({ paths, kinds }) => listed.push(...paths.filter((_, index) => kinds[index] === 0)))
  expect(listed).toEqual([])
  expect((await scanLocalVault(fs, vault, { policy: createSyncEligibilityPolicy() })).files).toEqual([])

  const db = createCallbackDb(getTransactionScope(openIndexDatabase(join(tempFolder(), 'index.db')).getDb()))
  const replacement = { createdPaths: [`${vault}/Plans/a.md.yorv-lock`], deletedPaths: [`${vault}/Plans/a.md`] }
  await recordProtectionReplacement(() => db, vault, replacement)
  expect(readdirSync(join(day, 'Plans'))).toEqual([])

  now = START + 7 * DAY_MS
  await deleted.removeOld()
  expect(readFileSync(join(day, 'b.md.deleted'), 'utf8')).toBe('other')
  now = START + 8 * DAY_MS
  await deleted.removeOld()
  expect(existsSync(day)).toBe(false)
})
