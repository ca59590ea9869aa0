import { execFileSync } from 'node:child_process'
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import type { FindInFilesRequest } from '#shared/channels/search.ts'
import { findInFiles } from './find-in-files.ts'
import { portionsOf } from './path-portions.ts'

const base = tempFolder()

function note(name: string, text: string | Buffer): string {
  const path = join(base, 'vault', name)
  mkdirSync(join(base, 'vault'), { recursive: true })
  writeFileSync(path, text)
  return path
}

async function find(request: Partial<FindInFilesRequest>, signal = new AbortController().signal) {
  const given = { query: '', useRegex: false, caseSensitive: false, ...request }
  return findInFiles(given, portionsOf(request.filePaths ?? []), join(base, 'vault'), signal)
}

test('answers lines, offsets and neighbours, and passes over other files', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const outside = join(base, 'outside.md')
  writeFileSync(outside, 'A.B[')
  const plain = note('plain.md', 'axb[\r\nsee A.B[ and a.b[\nlast\n')
  const filePaths = [outside, join(base, 'vault', 'missing.md'), note('none.md', 'nothing'), plain]
  expect(await find({ query: 'a.b[', filePaths })).toEqual({
    results: [
      {
        filePath: plain,
        fileName: 'plain.md',
        matchCount: 2,
        matches: [4, 13].map((matchStart) => ({
          lineNumber: 2,
          lineContent: 'see A.B[ and a.b[',
          matchStart,
          matchEnd: matchStart + 4,
          contextBefore: 'axb[\r',
          contextAfter: 'last',
        })),
      },
    ],
    totalMatches: 2,
    totalFiles: 1,
    searchTime: expect.any(Number),
    wasCancelled: false,
  })
  expect((await find({ query: 'a.b[', caseSensitive: true, filePaths })).totalMatches).toBe(1)
  expect(warn).toHaveBeenCalledWith(
    '[findInFiles] failed to read file during search',
    expect.stringContaining('ENOENT'),
  )
  expect(await find({ query: '(', useRegex: true, filePaths })).toMatchObject({ results: [], wasCancelled: false })
  warn.mockRestore()
})

test('notes that are missing with their whole vault are no notes without the words', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const filePaths = [note('a.md', 'heron')]
  renameSync(join(base, 'vault'), join(base, 'away'))
  expect(await find({ query: 'heron', filePaths })).toMatchObject({ totalFiles: 0, trouble: 'vault gone' })
  renameSync(join(base, 'away'), join(base, 'vault'))
})

test('finds a letter with a mark however the note spells it', async () => {
  const filePaths = [note('one.md', 'x \u00FCber'), note('two.md', 'x u\u0308ber')]
  for (const query of ['\u00DCBER', 'u\u0308ber']) expect((await find({ query, filePaths })).totalFiles).toBe(2)
})

test('finds the cards of a Kanban board as they are read', async () => {
  const tasks = [{ id: '1', text: 'Order "dark" rum, C:\\', column: 0, position: 0 }]
  const board = JSON.stringify({ version: 1, name: 'Home', columns: ['To buy', 'On its way', 'There'], tasks })
  const filePaths = [note('board.md', `\`\`\`yorv-kanban\n${board}\n\`\`\`\n`)]
  for (const query of ['order “dark” rum', 'C:\\', '"'])
    expect((await find({ query, filePaths })).totalMatches).not.toBe(0)
  expect((await find({ query: '"dark" rum', caseSensitive: true, filePaths })).totalMatches).toBe(1)
})

test('finds "ß" by "ss" and the other way round, unless asked for the very letters', async () => {
  const filePaths = [note('one.md', 'Die Straßenbahn'), note('two.md', 'STRASSENBAHN')]
  for (const query of ['strassenbahn', 'Straßenbahn']) expect((await find({ query, filePaths })).totalFiles).toBe(2)
  expect((await find({ query: 'Straßenbahn', caseSensitive: true, filePaths })).totalFiles).toBe(1)
})

test.each([
  ['cafe', 'Le Café', 'cafe\u0301s'],
  ["l'essentiel", 'L’essentiel', "l'Essentiel"],
  ['coeur "battant"', 'cœur «battant»', 'CŒUR “BATTANT”'],
  ['Müller', 'muller', 'MÜLLER'],
  ['ａｂｃ会社', 'ＡＢＣ会社', 'ａｂｃ会社'],
  ['ガイド', 'ガイド'.normalize('NFD'), 'ｶﾞｲﾄﾞ'],
  ['ガイド'.normalize('NFD'), 'ガイド', 'ｶﾞｲﾄﾞ'],
  ['한글', '한글'.normalize('NFD'), '한글'],
  ['1500 [円', '１５００　［円', '1500\u00A0[円'],
  ['１５００　円', '1500 円', '１５００ 円'],
  ['第Ⅲ章', '第Ⅲ章', '第ⅲ章'],
  ['հայաստան', 'Հայաստան', 'ՀԱՅԱՍՏԱՆ'],
  ['Soren', 'Søren', 'SØREN'],
  ['Lodz', 'Łódź', 'łódź'],
  ['isik', 'Işık', 'ışık'],
  ['οδυσσευς', 'Οδυσσεύς', 'ΟΔΥΣΣΕΎΣ'],
  ['احمد', 'أَحْمَد', 'احمـــد'],
  ['السلام', 'السﻻم', 'السَّلام'],
  ['السﻻم', 'السلام', 'السﻻم'],
  ['القهوه', 'القهوة', 'القَهوه'],
  ['مستشفى', 'مستشفي', 'مُستشفى'],
  ['שלום', 'שָׁלוֹם', 'שלום'],
  ['עד 30.12', 'עד \u200f30.12', 'עד\u200e 30.12'],
  ['C++ היא', 'C++\u200f היא', 'c++ \u200eהיא'],
  ['کتابها', 'کتاب\u200cها', 'كتابها'],
  ['علی', 'علي', 'على'],
])('finds %s in %s and %s', async (query, one, other) => {
  const western = Buffer.from(one, 'latin1')
  const filePaths = [note('one.md', `x ${one} y`), note('two.md', `x ${other} y`), note('none.md', 'x caf y')]
  // Not all of these letters are in the old encoding that Node.js can write.
  if (western.toString('latin1') === one) filePaths.push(note('western.md', western))
  expect((await find({ query, filePaths })).totalFiles).toBe(filePaths.length - 1)
})

test('finds text in every encoding', async () => {
  const texts = ['x Größen-Maß', 'x gro\u0308ßen-mass'].map((text) => Buffer.from(text))
  const others = [Buffer.from('x größen-maß', 'utf16le'), Buffer.from('x größen-maß', 'latin1')]
  const filePaths = [...texts, ...others].map((bytes, index) => note(`${index}.md`, bytes))
  expect((await find({ query: 'Größen-Maß', filePaths })).totalFiles).toBe(4)
  expect((await find({ query: 'n-M', caseSensitive: true, filePaths })).totalFiles).toBe(1)
})

test('finds the right notes among many, short and long, and passes over pipes and devices', async () => {
  const [pipe, device] = [join(base, 'vault', 'pipe.md'), join(base, 'vault', 'device.md')]
  execFileSync('mkfifo', [pipe])
  symlinkSync('/dev/zero', device)
  const filePaths = [pipe, device]
  const expected: string[] = []
  for (const [at, length] of [0, 5, 70_000, 3, 300_000, 0, 262_144, 9, 190_000, 2].entries()) {
    // The word begins at the end of one note and goes on in the next, which is no match.
    for (const text of [`dle${'x'.repeat(length)}Needle`, `dle${'x'.repeat(length)}nee`]) {
      const path = note(`long ${at} ${text.length}.md`, text)
      filePaths.push(path)
      if (text.endsWith('Needle')) expected.push(path)
    }
  }
  const { results } = await find({ query: 'needle', filePaths })
  expect(results.map(({ filePath }) => filePath)).toEqual(expected)
})

test('finds an empty match once at each position, in the last empty line too', async () => {
  const { results } = await find({ query: 'x*', useRegex: true, filePaths: [note('empty.md', 'ab\n')] })
  const places = results[0]!.matches.map((match) => [match.lineNumber, match.matchStart, match.matchEnd])
  expect(places).toEqual([
    [1, 0, 0],
    [1, 1, 1],
    [1, 2, 2],
    [2, 0, 0],
  ])
})

test('stops at the 500th match within a file, and before long lines fill the memory', async () => {
  const filePaths = [note('300.md', 'x\n'.repeat(300)), note('301.md', 'x\n'.repeat(301)), note('1.md', 'x')]
  const { results, totalMatches } = await find({ query: 'x', filePaths })
  expect([totalMatches, results.map((file) => file.matchCount)]).toEqual([500, [300, 200]])
  const long = await find({ query: 'x', filePaths: [note('long.md', 'x'.repeat(10_000_000))] })
  expect(long.totalMatches).toBe(4)
})

test('answers the first matches of a long list in its order, whichever files were searched first', async () => {
  const slow = note('slow.md', `${'a'.repeat(23)}b\na`)
  const [none, many, endless] = [
    note('none.md', 'nothing'),
    note('many.md', 'a\n'.repeat(300)),
    note('endless.md', `${'a'.repeat(40)}b`),
  ]
  const others = Array.from({ length: 600 }, () => none)
  const filePaths = [slow, ...others, many, ...others, many, ...others, endless]
  const { results } = await find({ query: '(a+)+$', useRegex: true, filePaths })
  expect(results.map(({ fileName, matchCount }) => `${fileName} ${matchCount}`)).toEqual([
    'slow.md 1',
    'many.md 300',
    'many.md 199',
  ])
})

test('a cancel ends a pattern that never comes to an end, and keeps what was found', async () => {
  const cancel = new AbortController()
  const isToldOfMissing = new Promise<void>((resolve) => {
    vi.spyOn(console, 'warn').mockImplementationOnce(() => resolve())
  })
  // The first file is so long that it is searched before the next one is read.
  const found = note('found.md', `aaa${'\n'.repeat(70_000)}`)
  const filePaths = [found, join(base, 'vault/missing.md'), note('endless.md', `${'a'.repeat(40)}b`)]
  const search = find({ query: '(a+)+$', useRegex: true, filePaths }, cancel.signal)
  await isToldOfMissing
  const start = performance.now()
  cancel.abort()
  expect(await search).toMatchObject({ totalMatches: 1, wasCancelled: true })
  expect(performance.now() - start).toBeLessThan(5000)
})
