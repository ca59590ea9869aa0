import type { Context } from '../start/context.ts'
import { createDigestService } from './digest-service.ts'

type Given = Pick<Context, 'channels' | 'desktop' | 'windows' | 'index' | 'indexing'>

export function createDigestSubject({ channels, desktop, windows, index, indexing }: Given) {
  const digest = createDigestService({
    query: indexing.longRead,
    desktop,
    windows,
    getPreference: index.getPreference,
    setPreference: index.storePreference,
  })
  channels.handle('generate-weekly-digest', digest.weeklyDigest)
  channels.handle('get-cached-weekly-digest', digest.getCachedWeeklyDigest)
  channels.handle('generate-vault-insight', digest.vaultInsight)
  return digest
}
