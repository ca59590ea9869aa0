import { expect, test } from 'vitest'
import { findMentions, isSearchedForMentions, linkMention } from './mentions.ts'
import { extractWikilinks } from './wikilinks.ts'

test.each<[string, (string | undefined)[][]]>([
  [
    '[[Plan|x]] and ![[ a/b.png ]]',
    [
      ['Plan', 'x'],
      ['a/b.png', undefined],
    ],
  ],
  [
    '`[[Note#Part]]` [[A|b|c]]',
    [
      ['Note#Part', undefined],
      ['A', 'b|c'],
    ],
  ],
  ['| [[Plan\\|x]] |', [['Plan', 'x']]],
  ['[[]] [[|x]] [[a|]] [[a] [b]] [[open', []],
  ['[[|[[Plan]]', [['Plan', undefined]]],
  ['[[a\nb]]', []],
])('links of %j', (text, expected) => {
  expect(extractWikilinks(text).map((link) => [link.name, link.alias])).toEqual(expected)
})

test('a link tells its line and the text around it', () => {
  const before = 'x'.repeat(60)
  expect(extractWikilinks(`\r\n${before} [[Plan]] end\r\n`)).toEqual([
    { name: 'Plan', lineNumber: 2, context: `...${'x'.repeat(49)} [[Plan]] end` },
  ])
})

test('a long line of openings is read at once', () => {
  // A search that starts anew at each of them would take minutes, far beyond a test's time.
  const found = ['[[', '[[|', '[[a] ', '`Plan ', '<a'].map((piece) => {
    const line = `Plan ${piece.repeat(50_000)}]`
    return [extractWikilinks(line).length, findMentions(line, 'Plan', 5).length]
  })
  expect(found).toEqual([
    [0, 1],
    [0, 1],
    [0, 1],
    [0, 5],
    [0, 1],
  ])
})

const note = `---
alias: Plan
---
The plan is Plan B, not [[Plan]] or [[x|my Plan]], nor \`Plan\` or planning.
    Plan in code
    - Plan in a list
\`\`\`
Plan
\`\`\`
[Plan]: https://example.org
Plan ]] is the end of a link`

test('mentions are names in sentences, outside links and code', () => {
  const places = (name: string, limit = 100) => findMentions(note, name, limit).map((mention) => mention.lineNumber)
  expect([places('Plan.md'), places('Plan', 1), places('lan')]).toEqual([[4, 4, 6], [4], []])
  expect(findMentions('Zum Café (Bar), Cafés nicht', 'café', 9)).toHaveLength(1)
  expect(findMentions('I like C++ a lot', 'C++', 9)).toHaveLength(1)
  expect(['2024-01-05.md', 'Tasks.md', 'AB.md', 'Plan.md'].map(isSearchedForMentions)).toEqual([
    false,
    false,
    false,
    true,
  ])
})

test('a mention becomes a link and nothing else changes', () => {
  expect(linkMention('a\r\nthe PLAN is\nb\r\n', 2, 'Plan')).toEqual({
    success: true,
    line: 'the [[PLAN]] is',
    text: 'a\r\nthe [[PLAN]] is\nb\r\n',
  })
  const linked = (line: string) => linkMention(line, 1, 'Plan').line
  expect(linked('[[Plan]], `Plan`, _Plan_ and Plan')).toBe('[[Plan]], `Plan`, _Plan_ and [[Plan]]')
  expect(linkMention('```\nPlan\n```', 2, 'Plan').error).toBe('inside code')
  const errors = [
    [0, ''],
    [9, ''],
    [1, 'none'],
    [1, '[[Plan]]'],
    [1, '`Plan`'],
  ] as const
  expect(errors.map(([line, text]) => linkMention(text, line, 'Plan'))).toEqual(
    ['line out of range', 'line out of range', 'no match on line', 'already linked', 'inside code'].map((error) => ({
      success: false,
      error,
    })),
  )
})
