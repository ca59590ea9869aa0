import { expect, test } from 'vitest'
import { moodLabelOf } from './mood-options.ts'

test('a mood is stored by its name', () => {
  expect([1, 5, 9].map(moodLabelOf)).toEqual(['rough', 'great', 'unknown'])
})
