import type { Context } from '../../start/context.ts'

export function registerFileWatcherHandlers({ channels, watcher }: Context): void {
  channels.handle('scan-vault', (_page, vault) => watcher.scanVault(vault))
  channels.handle('start-watching', (_page, vault) => watcher.startWatching(vault))
  channels.handle('stop-watching', () => {
    watcher.stopWatching()
    return true
  })
}
