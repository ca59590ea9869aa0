import type { Context } from '../start/context.ts'

export function registerDigestHandlers({ channels, digest }: Pick<Context, 'channels' | 'digest'>): void {
  channels.handle('generate-weekly-digest', digest.weeklyDigest)
  channels.handle('get-cached-weekly-digest', digest.getCachedWeeklyDigest)
  channels.handle('generate-vault-insight', digest.vaultInsight)
}
