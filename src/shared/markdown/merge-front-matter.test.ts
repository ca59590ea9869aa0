import { expect, test } from 'vitest'
import { yamlScalar } from './front-matter-values.ts'
import { mergeFrontMatter, serializeFrontMatter } from './merge-front-matter.ts'
import { readFrontMatter } from './read-front-matter.ts'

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
    '---\nversion: 1.10\nid: "007"\nplace:\n  city: Ulm\n\n  tags:\n    - x\nnote: |\n  one\n\n  # two\nmore: "one\n  # two"\nz: 1\n--- ',
    { note: 'three', more: 'x' },
    '---\nversion: 1.10\nid: "007"\nplace:\n  city: Ulm\n\n  tags:\n    - x\nnote: three\nmore: x\nz: 1\n--- ',
  ],
  [
    'three dots end it, and a rule below stays',
    '---\na: 1\n...\nText\n---\nmore',
    { a: 2, b: 3 },
    '---\na: 2\nb: 3\n...\nText\n---\nmore',
  ],
  [
    'a list goes with its brackets or items, and its comments stay',
    '---\ngenres: [ # mine\n  drama, # twice\n  # the best\n  "a ]"\n]\ncast:\n- Ann\n# and\n- Bob\nmore:\n  - "a # b" # c\nRelease date:  1979 # in May\n---\n',
    { more: 1, genres: ['x'], cast: undefined, 'Release date': 1980 },
    '---\ngenres: ["x"] # mine # twice\n  # the best\n# and\nmore: 1 # c\nRelease date:  1980 # in May\n---\n',
  ],
  [
    'what is out of place stays, too',
    '---\nrating: 4\n# genres:\n  - drama\ntitle: Dune\n  year: 2021\ntags: [a,\nid: 007]\n---\n',
    { rating: 5, title: 'Alien', tags: ['b'] },
    '---\nrating: 5\n# genres:\n  - drama\ntitle: Alien\n  year: 2021\ntags: ["b"]\nid: 007]\n---\n',
  ],
  [
    'and joins no other value',
    '---\na: [1]\n  more\nb:\nc: 1\n  - x\n---\n',
    { a: 5, c: undefined },
    '---\na: "5"\n  more\nb:\n---\n',
  ],
  [
    'every line keeps its end, and new ones end like the first',
    '---\r\na: 1\nb: 2 \r\n---\nText\r\n',
    { a: 3, c: 4 },
    '---\r\na: 3\nb: 2 \r\nc: 4\r\n---\nText\r\n',
  ],
  [
    'of a key that is there twice, the last one is changed',
    '---\na: 1\na: 2\n---\n',
    { a: 3 },
    '---\na: 1\na: 3\n---\n',
  ],
  ['and both are removed', '---\na: 1\nb: 1\n"a": 2\n---\n', { a: undefined }, '---\nb: 1\n---\n'],
  ['front matter without an end is left alone', '---\na: 1\nText', { a: 2 }, '---\na: 2\n---\n---\na: 1\nText'],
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
  expect(readFrontMatter(`${serializeFrontMatter(fields)}\nText`)).toEqual(fields)
})

test('a text gets quotes where a list or another program would read something else', () => {
  for (const plain of ['Want to watch', 'Sci-Fi', 'Élan', 'فيلم']) expect(yamlScalar(plain)).toBe(plain)
  for (const quoted of ['1917', 'yes', 'Society & Culture', '', 'https://a.b', ' a', 'a\tb', '~', '-1'])
    expect(yamlScalar(quoted)).toBe(JSON.stringify(quoted))
})
