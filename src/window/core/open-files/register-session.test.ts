import { expect, test, vi } from 'vitest'
import { DISK_AWAY, DISK_SILENT, NOTE_LOCKED, VAULT_GONE } from '#shared/notes/index.ts'
import { errorWithCode } from '#shared/result.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { tellFailure } from './register-session.ts'

test.each([
  ['ENOSPC', 'The disk is full. Your text is kept here'],
  // A reached quota.
  ['Unknown system error -122', 'The disk is full. Your text is kept here'],
  [VAULT_GONE, 'The vault folder is gone. Your text is kept here'],
  [DISK_AWAY, 'The disk with "Trip" is not connected. Your text is kept here, and saved once it is back.'],
  [DISK_SILENT, 'The disk with "Trip" doesn\'t answer. Your text is kept here, and saved once it does.'],
  ['EIO', 'The disk with "Trip" reports an error. Your text is kept here, and saved once it works again.'],
  ['ENOTCONN', 'The disk with "Trip" is not connected. Your text is kept here'],
  ['EACCES', 'Could not save. You have no permission to change "Trip".'],
  [NOTE_LOCKED, 'Could not save. "Trip" is locked.'],
])('a save that fails with %s says what it waits for', (code, said) => {
  const showToast = vi.spyOn(uiController, 'showToast').mockReturnValue()
  tellFailure('/vault/Trip.md', errorWithCode(code, 'failed'), 'Could not save.', 'text')
  expect(showToast).toHaveBeenLastCalledWith(expect.stringContaining(said), 'error')
})
