import { localTextStorage, type TextStorage } from '#core/platform/index.ts'
import { configureSyncClientIdentity, isValidClientInstance } from '#shared/sync/service/index.ts'

const CLIENT_INSTANCE_STORAGE_KEY = 'yorv.sync.client-instance'

/** Lets the service see which requests come from the same window's profile. Undefined when it could not be stored. */
function getClientInstanceId(storage: TextStorage = localTextStorage): string | undefined {
  const stored = storage.get(CLIENT_INSTANCE_STORAGE_KEY)
  if (isValidClientInstance(stored)) return stored
  const id = crypto.randomUUID()
  return storage.set(CLIENT_INSTANCE_STORAGE_KEY, id) ? id : undefined
}

export const identifyWindow = () =>
  configureSyncClientIdentity({
    platform: navigator.platform,
    userAgent: navigator.userAgent,
    instance: getClientInstanceId(),
  })
