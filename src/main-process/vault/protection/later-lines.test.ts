import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, closeSync, openSync, readdirSync, readFileSync, writeFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { syncCrypto } from '../../crypto/index.ts'
import { createLockedFileApi, createPathFiles } from '../files/index.ts'
import { withDeleteOriginal } from './delete-original.ts'
import { removeProtection, unlock } from './open.ts'
import { protectPath } from './protect.ts'
import type { ChangingFiles } from './types.ts'

const password = 'correct horse'
let folder: string
let log: string
let files: ChangingFiles
/** All that the log has to hold. */
let expected: string

beforeEach(() => {
  const keys = () => ({ masterKey: new Uint8Array(32).fill(1), authKey: new Uint8Array(32) })
  vi.spyOn(syncCrypto, 'deriveSyncKeys').mockImplementation(async () => keys())
  folder = tempFolder()
  log = join(folder, 'Log.md')
  expected = '# Log\nold text\n'
  writeFileSync(log, expected)
  writeFileSync(join(folder, 'Other.md'), 'other')
  files = withDeleteOriginal(createLockedFileApi(), async () => {}, createPathFiles(tempFolder()))
})

let line = 0
function add() {
  expected += `line ${++line}\n`
  appendFileSync(log, `line ${line}\n`)
}

/** A program adds a line after each deletion of the log, so many times. */
const whileAdding = (times: number): ChangingFiles => ({
  ...files,
  async deleteOriginal(move, content, key) {
    const isDeleted = await files.deleteOriginal(move, content, key)
    if (isDeleted && move.from === log && times-- > 0) add()
    return isDeleted
  },
})

const open = () =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]))

// The numbered rules are those of `protectPath`.

test.each(['folder', 'note'])('rule 3: if a %s can’t be protected, its notes keep all lines', async (kind) => {
  const sourcePath = kind === 'folder' ? folder : log
  const refused = await protectPath(whileAdding(Infinity), { sourcePath, password })
  expect(refused).toMatchObject({ success: false })
  expect(open()).toEqual({ 'Log.md': expected, 'Other.md': 'other' })
  expect(line).toBeGreaterThan(10)
})

test.each([
  ['a folder', false, false],
  ['a folder that was unlocked meanwhile', false, true],
  ['a note', true, false],
])('what is added to a note of %s while and after it is protected is in the note', async (_, isNote, isUnlocked) => {
  const sourcePath = isNote ? log : folder
  const done = await protectPath(whileAdding(3), { sourcePath, password })
  if (!done.success) throw new Error(done.error)
  expect(readdirSync(folder)).toContain('Log.md.yorv-lock')
  expect(readdirSync(folder)).not.toContain('Log.md')
  add()
  add()
  const target = { targetPath: done.path, password }
  if (isUnlocked) {
    await unlock(whileAdding(1), target, folder)
    expect(readdirSync(folder).filter((name) => name.endsWith('.md'))).toEqual([])
  }
  add()
  expect(await removeProtection(files, target, folder)).toMatchObject({ success: true })
  expect(open()).toEqual({ 'Log.md': expected, 'Other.md': 'other' })
})

test('rule 1: a note to which a program keeps writing stays open, and its name is told', async () => {
  const program = openSync(log, 'a')
  try {
    const refused = await protectPath(files, { sourcePath: folder, password })
    expect(refused).toEqual({ success: false, error: expect.stringContaining('Log.md keeps changing') })
    writeSync(program, 'last line\n')
  } finally {
    closeSync(program)
  }
  expect(open()).toEqual({ 'Log.md': `${expected}last line\n`, 'Other.md': 'other' })
})

test.each([
  ['unlocked', true],
  ['opened for good', false],
])(
  'lines that were sealed when the program was killed are not there twice once the folder is %s',
  async (_, isUnlocked) => {
    await protectPath(files, { sourcePath: folder, password })
    add()
    const target = { targetPath: folder, password }
    await new Promise<void>((killed) => {
      const deleteOriginal = () => new Promise<boolean>(() => killed())
      void unlock({ ...files, deleteOriginal }, target, folder)
    })
    if (isUnlocked) await unlock(files, target, folder)
    await removeProtection(files, target, folder)
    expect(open()).toEqual({ 'Log.md': expected, 'Other.md': 'other' })
  },
)

test('a program that keeps a note of a locked folder open loses no line when the folder is unlocked and opened', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await protectPath(files, { sourcePath: folder, password })
  add()
  const program = openSync(log, 'a')
  try {
    await unlock(files, { targetPath: folder, password }, folder)
    await removeProtection(files, { targetPath: folder, password }, folder)
    writeSync(program, 'last line\n')
  } finally {
    closeSync(program)
  }
  expect(open()).toEqual({ 'Log.md': `${expected}last line\n`, 'Other.md': 'other' })
})

test('a command that adds lines while the folder is protected and opened again and again loses none', async () => {
  const count = 1000
  const script = `for i in $(seq ${count}); do echo "line $i" >> "$0"; read -t 0.002; done`
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let isRunning = true
  const ended = once(spawn('bash', ['-c', script, log]), 'exit').then(() => (isRunning = false))
  const target = { targetPath: folder, password }
  let rounds = 0
  for (; isRunning; rounds++) {
    await protectPath(files, { sourcePath: folder, password })
    await unlock(files, target, folder)
    await removeProtection(files, target, folder)
  }
  await ended
  const lines = Array.from({ length: count }, (_, index) => `line ${index + 1}\n`)
  expect(rounds).toBeGreaterThan(1)
  const found = open()
  expect(Object.keys(found)).toEqual(['Log.md', 'Other.md'])
  expect(found['Log.md']!.split(/(?<=\n)/).toSorted()).toEqual((expected + lines.join('')).split(/(?<=\n)/).toSorted())
})
