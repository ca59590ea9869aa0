import type { Context } from '../context.ts'
import type { UnsavedTexts } from './unsaved-texts.ts'

type Given = Pick<Context, 'channels' | 'assertInsideVault'> & { unsavedTexts: UnsavedTexts }

export function registerUnsavedTextHandlers({ channels, assertInsideVault, unsavedTexts }: Given) {
  channels.handle('keep-unsaved-text', async (_page, path, text, version, taken) => {
    assertInsideVault(path)
    await unsavedTexts.keep(path, text, version)
    if (taken) await unsavedTexts.forget(taken)
  })
  channels.handle('find-unsaved-text', (_page, path, version) => {
    assertInsideVault(path)
    return unsavedTexts.find(path, version)
  })
  channels.handle('find-texts-of-gone-notes', (_page, vaultPath) => {
    assertInsideVault(vaultPath)
    return unsavedTexts.findOfGoneNotes(vaultPath)
  })
  channels.handle('forget-unsaved-text', (_page, path) => unsavedTexts.forget(path))
}
