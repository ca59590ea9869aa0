import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createLockedFileApi, createPathFiles } from '../files/index.ts'
import { withDeleteOriginal } from '../protection/delete-original.ts'
import { removeProtection, unlock } from '../protection/open.ts'
import { protectPath } from '../protection/protect.ts'
import { createProtectionSessions } from '../protection/index.ts'
import { createUnsavedTexts } from './unsaved-texts.ts'

test('what a crash left unsaved is sealed and opened together with its note', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const [vault, folder] = [tempFolder(), tempFolder()]
  const sessions = createProtectionSessions(createLockedFileApi(), () => vault)
  const texts = createUnsavedTexts(folder, sessions)
  const files = withDeleteOriginal(
    createLockedFileApi(),
    async (move, key) => texts.follow(move, key!),
    createPathFiles(tempFolder()),
  )
  const note = join(vault, 'Diary.md')
  const key = { targetPath: `${note}.yorv-lock`, password: 'correct horse' }
  writeFileSync(note, 'saved')

  await texts.keep(note, 'typed')
  await protectPath(files, { sourcePath: note, password: key.password })
  expect(readdirSync(folder).map((name) => readFileSync(join(folder, name), 'latin1'))).toEqual([
    expect.not.stringContaining('typed'),
  ])
  await expect(texts.find(key.targetPath)).rejects.toThrow('locked')

  const opened = await unlock(files, key, vault)
  if (opened.success) sessions.rememberProtectedRootKey(opened.rootPath, opened.dek)
  expect(await texts.find(key.targetPath)).toBe('typed')
  await removeProtection(files, key, vault)
  expect(await texts.find(note)).toBe('typed')
})
