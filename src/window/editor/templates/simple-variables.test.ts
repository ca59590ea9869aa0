import { expect, test } from 'vitest'
import { extractCursorMarker, renderSimpleTemplate, simpleTemplateFileInfo } from './simple-variables.ts'

const now = new Date(2026, 0, 31, 9, 5)
const file = simpleTemplateFileInfo('/v/Projects/Plan.md', '---\ntags: [Boat, sea]\n---\n#harbour #fff')

test.each([
  ['{{ Today }}|{{DATE}}|{{date+0d}}|{{tomorrow-1d}}|{{date+3q}}', Array(5).fill('2026-01-31').join('|')],
  ['{{yesterday}} {{date+2W}} {{date-1y}}', '2026-01-30 2026-02-14 2025-01-31'],
  ['{{date+1m:DD.MM.}} {{tomorrow+1m}}', '28.02. 2026-03-01'],
  ['{{date:YYYY-MM-DD HH:mm}} {{time}} {{datetime}} {{time:H}}', '2026-01-31 09:05 09:05 2026-01-31 09:05 9'],
  ['{{year}} {{month}} {{day}} {{weekday}}', '2026 January 31 Saturday'],
  ['{{title}}|{{file.folder}}|{{file.path}}|{{file.tags}}', 'Plan|/v/Projects|/v/Projects/Plan.md|boat, sea, harbour'],
  ...['{{task:42}}', '{{file.size}}', '{{date:}}', '{{time:}}', '{{date + 1d}}', '{{constructor}}'].map((text) => [
    text,
    text,
  ]),
])('%s', (text, rendered) => {
  expect(renderSimpleTemplate(text!, { now, file })).toBe(rendered)
})

test('the name of a protected note is that which its links use', () => {
  const secret = simpleTemplateFileInfo('/v/Diary.md.yorv-lock', '')
  expect(renderSimpleTemplate('[[{{title}}]] {{file.path}}', { file: secret })).toBe('[[Diary]] /v/Diary.md')
})

test('values are not searched for placeholders, and each uuid is another', () => {
  expect(renderSimpleTemplate('{{selection}}', { selection: '{{date}} $&' })).toBe('{{date}} $&')
  const [first, second] = renderSimpleTemplate('{{uuid}} {{uuid}}').split(' ')
  expect(first).not.toBe(second)
})

test('the caret goes to the first of its marks, and all go', () => {
  const text = renderSimpleTemplate('a{{cursor}}b{{cursor}}')
  expect(extractCursorMarker(text)).toEqual({ text: 'ab', cursorOffset: 1 })
})
