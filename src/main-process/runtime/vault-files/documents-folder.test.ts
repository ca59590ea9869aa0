import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { documentsFolder } from './documents-folder.ts'

let config: string
beforeEach(() => {
  config = tempFolder()
})

test.runIf(process.platform === 'linux').each([
  ['nothing is listed', '', '/home/ida/Documents'],
  ['a folder at home', '# XDG_DOCUMENTS_DIR="$HOME/Old"\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n', '/home/ida/Dokumente'],
  ['a folder on another disk', 'XDG_DOCUMENTS_DIR="/data/My \\"papers\\""', '/data/My "papers"'],
  ['a damaged line', 'XDG_DOCUMENTS_DIR="Papers"', '/home/ida/Documents'],
])('%s', (_, list, folder) => {
  writeFileSync(join(config, 'user-dirs.dirs'), list)
  expect(documentsFolder('/home/ida', config)).toBe(folder)
})
