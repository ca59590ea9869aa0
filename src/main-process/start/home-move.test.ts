import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { changeVaultTables, openIndexDatabase } from '../database/index.ts'
import { createNotesAside } from '../indexing/notes-aside.ts'
import { createHomeMove } from './home-move.ts'
import { followHome } from './moved-home.ts'

afterEach(() => void vi.unstubAllEnvs())

/** Returns the data folder that an earlier version leaves whose last vault was in the home "ann". The home is now "ben". */
function earlierData(homes: string, vault: string): string {
  vi.stubEnv('HOME', join(homes, 'ben'))
  const data = join(homes, 'ben/data')
  mkdirSync(data, { recursive: true })
  const index = openIndexDatabase(join(data, 'yorv.db'))
  index.setPreference('vaultPath', vault)
  index.getDb().close()
  return data
}

test.each([
  ['the home has another name, its data goes along', ['ben/Notes'], true],
  ['the other home is still there, nothing does', ['ben/Notes', 'ann'], false],
  ['the notes have not come along, nothing does', [], false],
])('after an update, if %s', async (_name, folders, isMoved) => {
  const homes = tempFolder()
  const data = earlierData(homes, join(homes, 'ann/Notes'))
  for (const folder of folders) mkdirSync(join(homes, folder))
  const [from, to] = [join(homes, 'ann'), join(homes, 'ben')]
  const { move, done } = await createHomeMove(data)
  expect(move).toEqual(isMoved ? { from, to } : null)
  done()
  rmSync(from, { recursive: true, force: true })
  expect((await createHomeMove(data)).move).toBe(null)
})

test('what is known of notes goes along also for vaults that are not open', async () => {
  const index = openIndexDatabase(join(tempFolder(), 'yorv.db'))
  const leave = (old: string, next: string) =>
    changeVaultTables(index.getDb(), { old, next, store() {}, isOutdated: () => false })
  index.upsertNote({ path: '/ann/Notes/a.md', title: 'a', created: 1, modified: 1, lifecycle_override: 'idle' })
  leave('/ann/Notes', '/ann/Work')
  await followHome({ from: '/ann', to: '/ben' }, { index, followers: [] })
  leave('/ben/Work', '/ben/Notes')
  await createNotesAside({ index, removeIndexed() {} }).bringNotesBack('/ben/Notes', () => true)
  expect(index.getNote('/ben/Notes/a.md')?.lifecycle_override).toBe('idle')
  index.getDb().close()
})
