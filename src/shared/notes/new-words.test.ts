import { expect, test } from 'vitest'
import { newWordsIn } from './new-words.ts'

const note = '# Plan\n\nMend the old fence.\n\n- [ ] Sow carrots\n- [ ] Buy a rake\n'

test.each([
  ['goes on in a line', 'zebra finch', 'zebra finch and wombat', '… and wombat'],
  ['new lines', note, `${note}- [ ] Call Ada\n\nA new day.\n`, '- [ ] Call Ada\n\nA new day.\n'],
  ['a line between others', note, note.replace('- [ ] Buy', '- [ ] Water them\n- [ ] Buy'), '- [ ] Water them\n'],
  ['other words in a line', note, note.replace('old fence', 'garden gate'), '… garden gate.\n'],
  [
    'words in several lines',
    note,
    note.replace('the old', 'the long old').replace('carrots', 'carrots and peas'),
    '… long …\n\n… and peas\n',
  ],
  ['lines in another order', 'one bird\ntwo cats\nthree dogs\n', 'three dogs\none bird\ntwo cats\n', ''],
  ['words that were deleted', note, '# Plan\n', ''],
  ['another text', 'one bird', 'Two cats\n', 'Two cats\n'],
])('%s', (_, older, text, words) => {
  expect(newWordsIn(text, older)).toBe(words)
})
