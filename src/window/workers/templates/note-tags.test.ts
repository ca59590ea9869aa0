import { expect, test } from 'vitest'
import { templateTagsOf } from './note-tags.ts'

test.each([
  ["---\ntags: [a, 'b']\n---\n#b #C/d x#no", ['a', 'b', 'C/d']],
  ['---\r\ntags: solo\r\n---\r\nText', ['solo']],
  ['---\ntags:\n  - "one two"\n- three\nother:\n  - no\n---\n', ['one two', 'three']],
  ['#ff8800 #1a\n#_no', ['ff8800']],
  ['a\n---\ntags: no\n---\n', []],
  ['', []],
])('%j', (text, tags) => {
  expect(templateTagsOf(text)).toEqual(tags)
})
