import { PassThrough } from 'node:stream'
import type { Page } from '../channels/index.ts'
import type { Context } from './context.ts'
import type { VaultWatcher } from './vault-watcher.ts'

export function registerFileWatcherHandlers({
  channels,
  watcher,
  onListed,
}: Pick<Context, 'channels'> & {
  watcher: VaultWatcher
  /** Called when a window has listed a vault, and the notes that others changed wait to be indexed. */
  onListed(): void
}): void {
  channels.handle('scan-vault', (_page, vault) => {
    const pieces = new PassThrough({ objectMode: true })
    watcher
      .scanVault(vault, (entries) => pieces.write(entries))
      .then(
        () => pieces.end(),
        (error) => pieces.destroy(error),
      )
    return pieces
  })
  channels.handle('find-unreported-changes', () => watcher.findUnreported())
  channels.handle('count-unlisted-files', (_page, folders) => watcher.countUnlisted(folders))
  channels.handle('find-unlisted-file', (_page, written, notePath) => watcher.findUnlisted(written, notePath))
  let listener: Page | null = null
  channels.handle('start-watching', (page, vault) => {
    listener = page
    onListed()
    // A reloaded page lists the vault anew, and must miss nothing from then on.
    page.onGone(() => {
      if (listener === page) watcher.stopWatching()
    })
    return watcher.startWatching(vault)
  })
  channels.handle('stop-watching', () => {
    watcher.stopWatching()
    return true
  })
}
