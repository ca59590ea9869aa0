import { mkdirSync, openSync, readFileSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { lockFile, renameInSteps, renameNoReplace } from './native.ts'

let folder: string
beforeEach(() => {
  folder = tempFolder()
  writeFileSync(join(folder, 'note.md'), 'note')
  writeFileSync(join(folder, 'other.md'), 'other')
  mkdirSync(join(folder, 'full'))
  writeFileSync(join(folder, 'full/inside.md'), 'inside')
  mkdirSync(join(folder, 'empty'))
  symlinkSync('nowhere', join(folder, 'link'))
})

const cases: [from: string, to: string, code: string | null][] = [
  ['note.md', 'Ünï côdé 📝.md', null],
  ['full', 'moved', null],
  ['link', 'moved', null],
  ['note.md', 'other.md', 'EEXIST'],
  ['note.md', 'link', 'EEXIST'],
  // A plain rename would replace an empty folder without a word.
  ['full', 'empty', 'EEXIST'],
  ['missing.md', 'new.md', 'ENOENT'],
  ['note.md', 'missing/new.md', 'ENOENT'],
]

function withoutLinks(from: string, to: string) {
  renameInSteps(from, to, () => {
    throw Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM', syscall: 'link' })
  })
}

for (const rename of [renameNoReplace, renameInSteps, withoutLinks]) {
  test.each(cases)(`${rename.name}: %s to %s`, (from, to, code) => {
    const before = readdirSync(folder, { recursive: true }).sort()
    let result: string | null = null
    try {
      rename(join(folder, from), join(folder, to))
    } catch (error) {
      result = (error as NodeJS.ErrnoException).code ?? 'no code'
    }
    const after = readdirSync(folder, { recursive: true }).sort()
    const expected = code ? before : before.map((path) => String(path).replace(from, to)).sort()
    expect({ result, after }).toEqual({ result: code, after: expected })
    expect(readFileSync(join(folder, 'other.md'), 'utf8')).toBe('other')
  })
}

test('a zero byte does not shorten the path', () => {
  expect(() => renameNoReplace(join(folder, 'note.md'), join(folder, 'new\0.md'))).toThrow('zero byte')
  expect(readdirSync(folder)).toContain('note.md')
})

test('a file is locked once', () => {
  const open = () => openSync(join(folder, 'lock'), 'a')
  expect([lockFile(open()), lockFile(open())]).toEqual([true, false])
})
