import { expect, test } from 'vitest'
import { lineOfSnippet } from './snippet-line.ts'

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
