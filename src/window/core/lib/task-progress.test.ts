import { expect, test } from 'vitest'
import { taskProgressOf } from './task-progress.ts'

test('only checkboxes at the start of a line count', () => {
  const text = '- [ ] One - [ ] two\n\t- [X] Three\n> - [ ] Four\nfive - [x] six'
  expect(taskProgressOf(text)).toEqual({ checked: 1, total: 3 })
  expect(taskProgressOf('none - [ ]')).toBeNull()
})
