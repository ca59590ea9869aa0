import { expect, test, vi } from 'vitest'
import { VAULT_GONE } from '#shared/notes/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { tellFailure } from './register-session.ts'

test.each([
  ['ENOSPC', 'The disk is full. Your text is kept here'],
  [VAULT_GONE, 'The vault folder is gone. Your text is kept here'],
  ['EIO', 'Could not save'],
])('a save that fails with %s says what it waits for', (code, said) => {
  const showToast = vi.spyOn(uiController, 'showToast').mockReturnValue()
  tellFailure(errorWithCode(code, 'failed'), 'Could not save', 'text')
  expect(showToast).toHaveBeenLastCalledWith(expect.stringContaining(said), 'error')
})
