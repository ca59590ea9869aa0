import { event, request } from './define.ts'

/** The weekly digest and the vault insight. */
export const digestChannels = {
  generateWeeklyDigest: request<(...args: any[]) => unknown>()('generate-weekly-digest'),
  getCachedWeeklyDigest: request<(...args: any[]) => unknown>()('get-cached-weekly-digest'),
  generateVaultInsight: request<(...args: any[]) => unknown>()('generate-vault-insight'),
  onDigestReady: event()('digest-ready'),
}
