import { expect, test } from 'vitest'
import { readRepeat } from './read-repeat.ts'

test.each([
  ['weekly', { rule: 'weekly', first: null, time: null }],
  ['every day at 3:15', { rule: 'every day', first: null, time: { start: 915, end: null } }],
  ['every morning at 7', { rule: 'every day', first: null, time: { start: 420, end: null } }],
  ['weekly report', null],
  ['every week or so', null],
])('%j as a rule', (text, rule) => expect(readRepeat(text, '12h')).toEqual(rule))
