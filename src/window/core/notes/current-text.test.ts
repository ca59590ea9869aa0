import { expect, onTestFinished, test, vi } from 'vitest'
import { notesController } from '#core/notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { readCurrentText } from './current-text.ts'

test('an old text does not pass for the current one when the last changes cannot be saved', async () => {
  const path = '/vault/Plan.md'
  const flush = () => Promise.reject(new Error('The disk is full'))
  onTestFinished(openEditorRegistry.register({ path: () => path, pause() {}, rename() {}, flush }))
  vi.spyOn(notesController, 'read').mockResolvedValue('old')
  const toast = vi.spyOn(uiController, 'showToast').mockImplementation(vi.fn())
  expect(await readCurrentText(path)).toBe('old')
  expect(toast).toHaveBeenCalledWith(expect.stringContaining('could not be saved'), 'error')
})
