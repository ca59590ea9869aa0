import { expect, test } from 'vitest'
import { readTextCaptureRequest } from './text-capture-requests.ts'

test('text for a capture is taken only in its known form, and not without end', () => {
  const request = { kind: 'note', source: 'selection_toolbar', text: 'x'.repeat(100_001) }
  expect(readTextCaptureRequest(request)?.text).toHaveLength(100_000)
  for (const wrong of [
    undefined,
    { ...request, kind: 'page' },
    { ...request, source: 'web' },
    { ...request, text: ' \n' },
    { ...request, text: 7 },
  ])
    expect(readTextCaptureRequest(wrong)).toBe(null)
})
