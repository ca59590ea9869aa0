import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { openIndexDatabase } from '../database/index.ts'
import { createHomeMove } from './home-move.ts'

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
