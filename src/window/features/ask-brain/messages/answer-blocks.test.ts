import { expect, test } from 'vitest'
import { answerBlocks, answerBlockHtml } from './answer-blocks.ts'

test.each([
  ['', []],
  ['one\ntwo\n\n\nthree', ['one\ntwo', 'three']],
  ['a\n\n```js\nb\n\nc\n```\n\nd', ['a', '```js\nb\n\nc\n```', 'd']],
  // The end of the code has not arrived yet.
  ['```\nb\n\nc', ['```\nb\n\nc']],
  ['```x```\n\ny', ['```x```', 'y']],
  ['a\n\n* b\n\n* c\n\nd', ['a', '- b\n- c', 'd']],
  ['1. a\n\n   - b\n\n2. c', ['1. a\n\n   - b\n\n2. c']],
])('%j falls into %j', (answer, blocks) => expect(answerBlocks(answer)).toEqual(blocks))

test('items stand in a list, and what follows in a paragraph', () => {
  expect(answerBlockHtml('- a\n- b\nthen\n1. c')).toBe(
    '<ul><li>a</li><li>b</li></ul><p>then<br><ul><li class="numbered" value="1">c</li></ul>',
  )
})
