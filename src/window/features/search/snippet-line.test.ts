import { expect, test } from 'vitest'
import { lineOfMatch, lineOfSnippet, withoutDataAbove } from './snippet-line.ts'

const NOTE = '---\r\ntags: boat\r\n---\r\nThe boat\r\nis **very** old.\r\n\r\nAnother boat sails...'

test.each([
  ['...is very old.\n\nAnother **boat** sails...', 7],
  ['---\ntags: **boat**\n---\nThe **boat**...', 2],
  ['The boat\nis **very** old...', 5],
  ['...a **boat** that is gone...', null],
  ['The boat', null],
])('the match of the snippet %j stands in line %s', (snippet, line) => {
  expect(lineOfSnippet(NOTE, snippet)).toBe(line)
})

test.each([
  ['one\nboat\r\nboat', 2],
  ['boat\n\n\nnew\nboat', 1],
  ['new\nnew\nnew\nnew\nboat\nboat', 5],
  ['one\nship', 2],
])('in %j, the match that stood in line 2 is in line %s', (text, line) => {
  expect(lineOfMatch(text, { lineNumber: 2, lineContent: 'boat\r' })).toBe(line)
})

test.each([
  ['---\nmood: 4\n---\nA **boat**', 'A **boat**'],
  ['...4\r\n---\r\nA **boat**\n---\nand', 'A **boat**\n---\nand'],
  ['---\ntags: **boat**\n---\nA', '---\ntags: **boat**\n---\nA'],
])('of %j, the text around the match is shown', (snippet, shown) => {
  expect(withoutDataAbove(snippet)).toBe(shown)
})
