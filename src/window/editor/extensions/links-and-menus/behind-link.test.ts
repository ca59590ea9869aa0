import { Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { behindLink } from './behind-link.ts'

test.each([
  ['Go to [[Mind.brain^]] now', 'Go to [[Mind.brain]]^ now'],
  ['![[boat.png^|300]] and more', '![[boat.png|300]]^ and more'],
  ['- see [the shop^](https://a.example/b)', '- see [the shop](https://a.example/b)^'],
  ['https://a.exam^ple/b and', 'https://a.example/b^ and'],
  ['[[a]]^ [[b]]', '[[a]]^ [[b]]'],
  ['a ^[[b]]', 'a ^[[b]]'],
  ['`^``', '```^'],
])('what is dropped at %s breaks nothing', (given, expected) => {
  const text = given.replace('^', '')
  const end = behindLink(Text.of([text]), given.indexOf('^'))
  expect(`${text.slice(0, end)}^${text.slice(end)}`).toBe(expected)
})
