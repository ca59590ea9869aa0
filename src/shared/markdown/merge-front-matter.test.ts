import { expect, test } from 'vitest'
import { mergeFrontMatter } from './merge-front-matter.ts'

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
    '---\na: 1\nnote: "at \\"9:30\\""\n---\nText',
  ],
  ['a rule is no front matter', 'Text\n---\nmore', { a: 1 }, '---\na: 1\n---\nText\n---\nmore'],
])('%s', (_name, text, fields, merged) => {
  expect(mergeFrontMatter(text, fields)).toBe(merged)
})
