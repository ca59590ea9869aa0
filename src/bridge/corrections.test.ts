import { expect, test } from 'vitest'
import { suggestCorrections } from './corrections.ts'

test.each<[string, boolean]>([
  ['a', false],
  ['x'.repeat(65), false],
  ['abc1', false],
  ['two words', false],
  ["'tis", false],
  ['well-', false],
  ["do''nt", false],
  ["don't", true],
  ['well-known', true],
  [' cafe\u0301 ', true],
])('%j is looked up: %s', async (word, lookedUp) => {
  const asked: string[] = []
  await suggestCorrections(word, async (text) => {
    asked.push(text)
    return []
  })
  expect(asked).toEqual(lookedUp ? [word.trim()] : [])
})

test('offers at most five, none of them the word itself', async () => {
  const found = ['Teh', ' the ', '', 'tech', 'ten', 'tea', 'tee', 'eth']
  expect(await suggestCorrections('teh', async () => found)).toEqual({
    suggestions: ['the', 'tech', 'ten', 'tea', 'tee'],
  })
})
