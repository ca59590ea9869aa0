import { expect, test } from 'vitest'
import { buildLinkHintLabels, typeLinkHint } from './link-hints.ts'

test('labels are as short as they can be', () => {
  expect([buildLinkHintLabels(0), buildLinkHintLabels(14).join('')]).toEqual([[], 'sadfjklewcmpgh'])
  expect(buildLinkHintLabels(16).join(' ')).toBe('ss sa sd sf sj sk sl se sw sc sm sp sg sh as aa')
  expect([buildLinkHintLabels(200).length, buildLinkHintLabels(200).at(-1)]).toEqual([196, 'hh'])
})

test.each([
  ['', 'S', 's'],
  ['s', 'a', 'sa'],
  ['s', 'Backspace', ''],
  ['', 'a', null],
  ['', 'q', null],
  ['', 'Shift', null],
  ['', 'Escape', null],
])('after "%s" the key %s gives %s', (typed, key, next) => expect(typeLinkHint(typed, key, ['ss', 'sa'])).toBe(next))
