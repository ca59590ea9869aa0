import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { compareAppFolders, installerRedirect, takeRedirectNote } from './installer-redirect.ts'

let root: string
beforeEach(() => {
  root = tempFolder()
  writeFileSync(join(root, 'Update.exe'), '')
  for (const name of ['app-4.9.9', 'app-4.10.0-beta', 'app-4.10.0', 'app-4.10.0-rc']) {
    mkdirSync(join(root, name))
    writeFileSync(join(root, name, 'Yorv.exe'), '')
  }
})

test('versions sort by their numbers, finished ones last', () => {
  const sorted = ['app-4.9.9', 'app-4.10.0-beta', 'app-4.10.0-rc', 'app-4.10.0', 'app-4.10.0.1']
  expect(sorted.toReversed().sort(compareAppFolders)).toEqual(sorted)
})

test('an older version hands over to the newest and leaves a note that is read once', async () => {
  const runs: unknown[] = []
  const noteFile = join(root, 'data', 'squirrel-redirect.json')
  const start = (folder: string) =>
    installerRedirect({
      executable: join(root, folder, 'Yorv.exe'),
      args: ['--graphics-safe-mode'],
      noteFile,
      run: (...run) => void runs.push(run),
    })
  expect(['app-4.10.0', 'other'].map(start)).toEqual([false, false])
  expect(start('app-4.9.9')).toBe(true)
  expect(runs).toEqual([
    [join(root, 'Update.exe'), ['--processStart', 'Yorv.exe', '--process-start-args', '--graphics-safe-mode']],
  ])
  expect(await takeRedirectNote(noteFile)).toMatchObject({ from: '4.9.9', to: '4.10.0' })
  expect(await takeRedirectNote(noteFile)).toBeNull()
})
