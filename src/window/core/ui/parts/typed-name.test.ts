import { expect, test } from 'vitest'
import { createTypedName, findTypedName } from './typed-name.ts'

const menu = [
  'Insert row',
  'Insert column left',
  'Insert column right',
  'Delete',
  'Home/Plan',
  'Home/Reports 2',
  'E\u0301t\u00e9',
]

/** Types the keys, where "…" is a pause and "→" an arrow key. Returns the entries that were reached, and "!" for a key that is for the menu. */
function reachedBy(keys: string): string[] {
  const typedName = createTypedName()
  let reached = -1
  let timeStamp = 0
  const answers: string[] = []
  for (const key of keys) {
    timeStamp += key === '…' ? 2000 : 100
    if (key === '…') continue
    const press = {
      key: key === '→' ? 'ArrowRight' : key,
      timeStamp,
      ctrlKey: false,
      metaKey: false,
      altKey: false,
      getModifierState: () => false,
    }
    const typed = typedName(press)
    const found = typed ? findTypedName(menu, (name) => name, typed, reached) : -1
    if (found >= 0) reached = found
    answers.push(typed ? menu[reached]! : '!')
  }
  return answers
}

test.each([
  ['a name with spaces', 'insert column r', 'Insert column right'],
  ['the same letter again', 'iii', 'Insert column right'],
  ['round to the first', 'iiii', 'Insert row'],
  ['another name after a pause', 'ins…d', 'Delete'],
  ['another name after an arrow key', 'ins→d', 'Delete'],
  ['the end of a path', 'reports 2', 'Home/Reports 2'],
  ['without accents, or with them as one sign', 'été', 'E\u0301t\u00e9'],
  ['a space after a pause', 'd… ', '!'],
  ['a space before any letter', ' ', '!'],
  ['letters that nothing begins with, and a space', 'dx ', 'Delete'],
])('%s', (_case, keys, last) => {
  expect(reachedBy(keys).at(-1)).toBe(last)
})
