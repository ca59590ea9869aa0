import { expect, test } from 'vitest'
import { startOfDifference } from './start-of-difference.ts'

const LINES = 'A line of the note.\n'.repeat(50)

test.each([
  ['near the beginning', 'Tea', 'Toast', 'Tea'],
  ['in a later line', `${LINES}Sow beans`, `${LINES}Sow peas`, 'Sow beans'],
  ['at the end', LINES, `${LINES}More`, ''],
  ['within a long line', `${'é'.repeat(300)}a`, `${'é'.repeat(300)}b`, `${'é'.repeat(100)}a`],
  ['nowhere', LINES, LINES, LINES],
])('two versions that differ %s are shown from there', (_case, one, other, shown) => {
  const [bytes, others] = [one, other].map((text) => new TextEncoder().encode(text))
  expect(new TextDecoder().decode(bytes!.subarray(startOfDifference(bytes!, others!)))).toBe(shown)
})
