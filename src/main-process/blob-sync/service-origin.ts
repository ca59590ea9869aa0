import { isServerOrigin } from '#shared/sync/binding/sync-binding.ts'

/** Returns the address of the sync service. There is no public service, so without an address sync is not set up. */
export function syncServiceOrigin(environment: NodeJS.ProcessEnv = process.env): string | null {
  const built = (import.meta.env ?? {}) as Record<string, string | undefined>
  const given = environment.YORV_SYNC_URL || built.VITE_SYNC_URL
  if (!given) return null
  if (isServerOrigin(given)) return given
  console.warn('[sync] the address of the sync service is ignored: it must be an HTTPS origin without a path')
  return null
}
