import { expect, test } from 'vitest'
import { markdownDialectParser } from './parser.ts'

const depthOf = (text: string) => {
  let deepest = 0
  const cursor = markdownDialectParser.parse(text).cursor()
  cursor.iterate((node) => {
    let depth = 0
    for (let parent = node.node.parent; parent && depth < 1000; parent = parent.parent) depth++
    deepest = Math.max(deepest, depth)
  })
  return deepest
}

/** Each took from many seconds to minutes, or more than the stack holds. */
test.each([
  ['spaces', `a${' '.repeat(200_000)}b`],
  ['quotes', `${'> '.repeat(50_000)}a`],
  ['lists', `${'1. '.repeat(50_000)}a`],
  ['highlights', `${'=='.repeat(100_000)}a`],
  ['links without an end', '[a]('.repeat(100_000)],
])('a line of nothing but %s is read at once', { timeout: 10_000 }, (_name, text) => {
  expect(depthOf(text)).toBeLessThan(150)
})

test('a long list of data is read at once, and a short definition of a link still is one', { timeout: 10_000 }, () => {
  const namesIn = (text: string) => markdownDialectParser.parse(text).topNode.firstChild?.name
  expect(namesIn(`[${'\n  1,'.repeat(200_000)}\n]`)).toBe('Paragraph')
  expect(namesIn('[a]: https://example.org\n  "A\ntitle"')).toBe('LinkReference')
})

test.each([
  ['a log without blank lines', 'line of a *log*\n'.repeat(10_000), false],
  ['a picture stored in the text', `*One* ![](data:image/png;base64,${'A'.repeat(150_000)})`, true],
  ['a long list', '- *item*\n'.repeat(20_000), true],
])('%s has formatting or none', (_name, text, isFormatted) => {
  let found = false
  markdownDialectParser.parse(text).iterate({ enter: ({ name }) => void (found ||= name === 'Emphasis') })
  expect(found).toBe(isFormatted)
})
