import { expect, test } from 'vitest'
import { showMessage, useMessages } from './toast.tsx'

test('a message gives way to the next one, but each "Undo" can be pressed', () => {
  const action = (label: string) => ({ label, run() {} })
  showMessage('success', 'Copied')
  for (const label of ['Write', 'Write', 'Undo', 'Undo', 'Undo']) showMessage('info', label, action(label))
  showMessage('success', 'Copied')
  showMessage('error', 'Not saved')
  const texts = useMessages.getState().messages.map(({ text }) => text)
  expect(texts).toEqual(['Write', 'Undo', 'Undo', 'Undo', 'Not saved'])
})
