import { expect, test } from 'vitest'
import { answerBlocks } from './answer-blocks.ts'

test.each([
  ['', []],
  ['one\ntwo\n\n\nthree', ['one\ntwo', 'three']],
  ['a\n\n```js\nb\n\nc\n```\n\nd', ['a', '```js\nb\n\nc\n```', 'd']],
  // The end of the code has not arrived yet.
  ['```\nb\n\nc', ['```\nb\n\nc']],
  ['```x```\n\ny', ['```x```', 'y']],
])('%j falls into %j', (answer, blocks) => expect(answerBlocks(answer)).toEqual(blocks))
