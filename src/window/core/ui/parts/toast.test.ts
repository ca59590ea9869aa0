import { expect, test } from 'vitest'
import { showMessage, useMessages } from './toast.tsx'

test('a message gives way to the next one, but each "Undo" can be pressed, and each warning read', () => {
  const action = (label: string) => ({ label, run() {} })
  showMessage('success', 'Copied')
  for (const label of ['Write', 'Write', 'Undo', 'Undo', 'Undo']) showMessage('info', label, action(label))
  for (const text of ['In "a"', 'In "b"', 'In "b"']) showMessage('warning', text)
  showMessage('error', 'Not saved')
  for (const text of ['Copied', 'Moved']) showMessage('success', text)
  const texts = () => useMessages.getState().messages.map(({ text }) => text)
  expect(texts()).toEqual(['Write', 'Undo', 'Undo', 'Undo', 'In "a"', 'In "b"', 'Not saved', 'Moved'])
  for (let count = 0; count < 20; count++) showMessage('error', `Not deleted: ${count}`)
  expect(texts()).toEqual([
    'Write',
    'Undo',
    'Undo',
    'Undo',
    ...[15, 16, 17, 18, 19].map((count) => `Not deleted: ${count}`),
  ])
})
