import { expect, test } from 'vitest'
import { presentationFileName } from './present-note.ts'

test('a title becomes the name of a file', () => {
  expect(presentationFileName('Q&A: plans')).toBe('Q&A- plans.pdf')
})
