import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createSpelling } from './index.ts'

let folder: string
beforeEach(() => {
  folder = tempFolder()
})

test('words of both languages and of the user are right, also after a restart', async () => {
  const wordsFile = join(folder, 'data/words.txt')
  const spelling = createSpelling({ wordsFile })
  const misspelled = async (words: string[]) => {
    const answers = await Promise.all(words.map((word) => spelling.isMisspelled(word)))
    return words.filter((_, index) => answers[index])
  }
  const words = ['don’t', 'Straßenbahnhaltestelle', 'Café', 'recieve', 'Yorvian', 'Yorvish']
  expect(await misspelled(words)).toEqual(['recieve', 'Yorvian', 'Yorvish'])
  expect(await spelling.suggestions('color')).toEqual([])
  await spelling.addWord(' Yorvian ')
  expect(await misspelled(words)).toEqual(['recieve', 'Yorvish'])
  spelling.stop()
  await spelling.addWord('Yorvish')
  expect(await misspelled(words)).toEqual(['recieve'])
  spelling.stop()
})

test.each([
  ['yesterday', 'recieve', 'receive'],
  ['gestern', 'telefonirt', 'telefoniert'],
  // Each language has a word that is equally close.
  ['yesterday', 'Fahrad', 'Farad'],
  ['gestern', 'Fahrad', 'Fahrrad'],
])('after "%s", %s becomes %s', async (before, wrong, right) => {
  const spelling = createSpelling({ wordsFile: join(folder, 'words.txt') })
  await spelling.isMisspelled(before)
  expect((await spelling.suggestions(wrong))[0]).toBe(right)
  spelling.stop()
})

test('without a working checker every word is right', async () => {
  const file = join(folder, 'broken.js')
  writeFileSync(file, 'process.exit(3)')
  const log: string[] = []
  const spelling = createSpelling({ wordsFile: join(folder, 'words.txt'), file, log: (line) => log.push(line) })
  for (let attempt = 0; attempt < 5; attempt++) expect(await spelling.isMisspelled('recieve')).toBe(false)
  expect(log).toEqual(Array(3).fill('[Spelling] The checker ended: code 3'))
})
