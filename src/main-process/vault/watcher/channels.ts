import { PassThrough } from 'node:stream'
import type { Context } from '../../start/context.ts'
import type { VaultWatcher } from './vault-watcher.ts'

export function registerFileWatcherHandlers({
  channels,
  watcher,
}: Pick<Context, 'channels'> & { watcher: VaultWatcher }): void {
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
  channels.handle('start-watching', (_page, vault) => watcher.startWatching(vault))
  channels.handle('stop-watching', () => {
    watcher.stopWatching()
    return true
  })
}
