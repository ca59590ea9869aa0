import { expect, test } from 'vitest'
import { docOf } from '#editor/dialect/index.ts'
import { sectionOfNote } from './note-section.ts'
import { previewText } from './preview-text.ts'

const plan = docOf(`---
status: open
---
# Plan
Start

## **Risks**
Rain

### Deep
Storm

Next steps
---
Call \`Ann\` ^abc1
tomorrow

A wall

^wall

\`\`\`
no ^code
\`\`\`
%% ## Hidden %%
`)

test.each([
  ['risks', '## **Risks**\nRain\n\n### Deep\nStorm'],
  ['next-steps', expect.stringMatching(/^Next steps\n---\nCall/)],
  ['Next%20steps', expect.stringMatching(/^Next steps/)],
  ['Deep', '### Deep\nStorm'],
  ['Hidden', null],
  ['50%', null],
  ['^abc1', 'Call `Ann`\ntomorrow'],
  ['^wall', 'A wall'],
  ['^code', null],
  ['^a.b', null],
])('#%s shows its part', (selector, part) => expect(sectionOfNote(plan, selector)).toEqual(part))

test('the whole note comes without its front matter', () => {
  expect(sectionOfNote(plan, '')).toMatch(/^# Plan\n/)
})

test.each([
  ['lines', `${'x'.repeat(99)}\n`.repeat(100), 7999],
  ['one line', 'x'.repeat(10_000), 8000],
])('a long preview of %s is cut', (_, text, length) => {
  const preview = previewText(docOf(`---\na: b\n---\n\n${text}`))
  expect([preview.text.length, preview.isCut]).toEqual([length, true])
})
