import type { Context } from '../context.ts'
import { takeBrowserCopies } from './browser-copies.ts'
import type { UnsavedTexts } from './unsaved-texts.ts'

type Given = Pick<Context, 'channels' | 'windows' | 'dataFolder' | 'assertInsideVault'> & { unsavedTexts: UnsavedTexts }

export function registerUnsavedTextHandlers({ channels, windows, dataFolder, assertInsideVault, unsavedTexts }: Given) {
  let taking: Promise<void> | undefined

  channels.handle('keep-unsaved-text', async (_page, path, text, version, taken) => {
    assertInsideVault(path)
    await unsavedTexts.keep(path, text, version)
    if (taken) await unsavedTexts.forget(taken)
  })
  channels.handle('find-unsaved-text', async (page, path, version) => {
    assertInsideVault(path)
    taking ??= takeBrowserCopies(dataFolder, unsavedTexts, async (script) =>
      windows.byId(page.windowId)?.evaluate(script),
    ).catch((error) => console.error('[Editor] could not take over earlier unsaved texts:', error))
    await taking
    return unsavedTexts.find(path, version)
  })
  channels.handle('find-texts-of-gone-notes', (_page, vaultPath) => {
    assertInsideVault(vaultPath)
    return unsavedTexts.findOfGoneNotes(vaultPath)
  })
  channels.handle('forget-unsaved-text', (_page, path) => unsavedTexts.forget(path))
}
