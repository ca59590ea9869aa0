import { expect, test } from 'vitest'
import { readFrontMatter, readFrontMatterTexts } from './read-front-matter.ts'

test.each<[string, unknown, unknown?]>([
  ['v: a\n', 'a'],
  ['v:\n  - drama\n  - scifi\nRelease date: 1979', ['drama', 'scifi']],
  ['v:\n- a\n\n- "1917"\n# mine\n-   \'b\'\n  # theirs\nw:\n- x', ['a', '1917', 'b']],
  ['v: # all of them\n  - science\n    fiction # the best\n  - "a # b"', ['science fiction', 'a # b']],
  ['v:\n  - One\n  plain', '- One\nplain'],
  ["v: [a, \"b, c\", It's, , 'd', 1.10, [[Ann, Lee]]] # x", ['a', 'b, c', "It's", 'd', '1.10', '[[Ann, Lee]]']],
  ['v: [\n  a, # one\n  "b, ]",\n]\nw: 1', ['a', 'b, ]']],
  ['v: [a,\nb\n  ]', ['a', 'b']],
  ['v: [Draft] Plan [2]', '[Draft] Plan [2]'],
  ['v: [never\nw: closed]', '[never'],
  ['v: [[Ann Lee]]', '[[Ann Lee]]'],
  ['v: Plan: part 2 # for us', 'Plan: part 2'],
  ['v: Issue #5', 'Issue #5'],
  ["v: 'It''s' # so", "It's"],
  ['v: "say \\"hi\\" # here"', 'say "hi" # here'],
  ['v: "C:\\Users"', 'C:\\Users'],
  ['v: "one\n  two"\nw: "', 'one two'],
  ["v: 'Tis the season", "'Tis the season"],
  ['v: one\n  two\n  - three', 'one two'],
  ['v: |\n  one\n    two\n\n  # three\nw: 1', 'one\n  two\n\n# three'],
  ['v: >-\n  one\n  two\n\n  three', 'one two\nthree'],
  ['v:\n  city: Ulm', 'city: Ulm'],
  ['v:\nw: 1', []],
  ['v: ~', []],
  ['v: ""', ''],
  ['v:13', 13, '13'],
  ['v: 12.50 # min', 12.5, '12.50'],
  ['v: 007', '007'],
  ['v: "7"', '7'],
  ['v: TRUE', true, 'TRUE'],
  ['v: yes', 'yes'],
  ['v: 1\nv: 2', 2, '2'],
  ['"v" : a', 'a'],
  ['link: x\nhttps://v: a\n v: a', undefined],
])('%j', (lines, typed, text = typed) => {
  for (const end of ['---', '...\r']) {
    const note = `---\n${lines}\n${end}\nv: below`
    expect([readFrontMatter(note).v, readFrontMatterTexts(note).v]).toEqual([typed, text])
    expect(readFrontMatterTexts(note.replaceAll('\n', '\r\n')).v).toEqual(text)
  }
})

test('keys are all that stands in front of a colon', () => {
  const note = '---\nRelease date: 1979\nC&A: a: b\nأفلام: x\nmy-key:\n"a: b": 1\n# no: 1\n- no: 2\n__proto__: y\n---\n'
  expect(Object.keys(readFrontMatter(note))).toEqual(['Release date', 'C&A', 'أفلام', 'my-key', 'a: b', '__proto__'])
  expect(readFrontMatter('---\na: 1\n')).toEqual({})
})
