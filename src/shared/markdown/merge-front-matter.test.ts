import { expect, test } from 'vitest'
import { mergeFrontMatter, serializeFrontMatter } from './merge-front-matter.ts'
import { parseFrontMatter } from './parse-front-matter.ts'

test.each([
  ['a note without front matter gets a block', 'Text\n', { mood: 4 }, '---\nmood: 4\n---\nText\n'],
  ['the last key takes the block along', '---\nsummary: x\n---\nText', { summary: undefined }, 'Text'],
  [
    'lines of any other kind stay',
    '---\naliases:\n  - One\n# note\nmood: 2\nmy-key: a\n---\nText',
    { mood: 5, mood_tags: ['calm', 'a "b"'] },
    '---\naliases:\n  - One\n# note\nmood: 5\nmy-key: a\nmood_tags: ["calm", "a \\"b\\""]\n---\nText',
  ],
  [
    'a list below its key is replaced whole',
    '---\ntags:\n  - a\n  - b\ndue-date:\n- x\nz: 1\n---\n',
    { tags: ['c'], 'due-date': 'y' },
    '---\ntags: ["c"]\ndue-date: y\nz: 1\n---\n',
  ],
  [
    'a colon asks for quotes',
    '---\r\na: 1\r\n---\r\nText',
    { note: 'at "9:30"' },
    '---\r\na: 1\r\nnote: "at \\"9:30\\""\r\n---\r\nText',
  ],
  [
    'values that would read as others stay as they are, a nested map too',
    '---\nversion: 1.10\nid: "007"\nplace:\n  city: Ulm\n\n  tags:\n    - x\nnote: |\n  one\n\n  two\nz: 1\n--- ',
    { note: 'three' },
    '---\nversion: 1.10\nid: "007"\nplace:\n  city: Ulm\n\n  tags:\n    - x\nnote: three\nz: 1\n--- ',
  ],
  [
    'three dots end it, and a rule below stays',
    '---\na: 1\n...\nText\n---\nmore',
    { a: 2, b: 3 },
    '---\na: 2\nb: 3\n...\nText\n---\nmore',
  ],
  ['a rule is no front matter', 'Text\n---\nmore', { a: 1 }, '---\na: 1\n---\nText\n---\nmore'],
])('%s', (_name, text, fields, merged) => {
  expect(mergeFrontMatter(text, fields)).toBe(merged)
})

test('what is written reads back the same', () => {
  const texts = [
    '007',
    '1.10',
    'true',
    '[a]',
    '',
    ' a ',
    'say "hi": #1',
    'two\nlines',
    'C:\\new',
    "'",
    '- a',
    'plain "x"',
  ]
  const fields = { ...Object.fromEntries(texts.entries()), list: ['a, b', 'c"'], none: [], number: -0.5, yes: true }
  expect(parseFrontMatter(`${serializeFrontMatter(fields)}\nText`)).toEqual({ frontmatter: fields, body: 'Text' })
})

test('front matter written by hand is read', () => {
  const text =
    '---\ntitle: Hello\ntags:\n  - a\n\n  - \'b\'\nempty:\nmore: [one, "two", , three]\nv: 1.2.3\npath: "C:\\Users"\n---\nText'
  expect(parseFrontMatter(text).frontmatter).toEqual({
    title: 'Hello',
    tags: ['a', 'b'],
    empty: [],
    more: ['one', 'two', 'three'],
    v: '1.2.3',
    path: 'C:\\Users',
  })
})
