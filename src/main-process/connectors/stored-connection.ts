import type { ConnectorConnectResult } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import type { ConnectorHost } from './types.ts'

interface Options<Connection> {
  host: ConnectorHost
  /** The names of its preferences begin with `integrations.` and this id. */
  connectorId: string
  /** Begins the lines of the log. */
  name: string
  /** Stored sealed. */
  secret: keyof Connection & string
  /** Stored as they are. An empty one restores nothing, unless it stands in `optional`. */
  fields: readonly (keyof Connection & string)[]
  optional: readonly (keyof Connection & string)[]
  /** The connection from its stored texts. */
  restore(stored: Record<string, string>): Connection
  label(connection: Connection): string
  /** Sends the user to the vendor. */
  signIn(): Promise<Connection>
  /** Asks the vendor to forget the token. */
  revoke(connection: Connection): Promise<unknown>
}

/** The one connection to a vendor: in memory, and in the preferences, whence the next start restores it. */
export function createStoredConnection<Connection extends object>(options: Options<Connection>) {
  const { host, connectorId, name, secret, fields, optional, label } = options
  let connection: Connection | null = null
  let lastSyncAt: number | null = null

  const key = (field: string) => `integrations.${connectorId}.${field}`
  const read = (field: string) => host.getPreference(key(field)) ?? ''
  const store = async (values: Record<string, string>) =>
    void (await Promise.all(Object.entries(values).map(([field, value]) => host.setPreference(key(field), value))))

  const persist = (held: Connection) =>
    store({
      // Without a keystore the connection lasts as long as the program runs.
      [secret]: host.sealSecret(String(held[secret])) ?? '',
      ...Object.fromEntries(fields.map((field) => [field, String(held[field])])),
      ...(lastSyncAt && { lastSyncAt: String(lastSyncAt) }),
    })

  return {
    get: () => connection,
    persist,
    status: () => ({
      connected: connection !== null,
      accountLabel: connection && label(connection),
      lastSyncAt,
    }),

    /** A failure leaves the connection as it was. */
    async connect(): Promise<ConnectorConnectResult> {
      try {
        const signedIn = await options.signIn()
        connection = signedIn
        lastSyncAt = Date.now()
        await persist(signedIn)
        return { success: true, accountLabel: label(signedIn) }
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },

    async disconnect(): Promise<void> {
      const former = connection
      connection = null
      lastSyncAt = null
      await store(Object.fromEntries([secret, ...fields, 'lastSyncAt'].map((field) => [field, ''])))
      if (!former) return
      options.revoke(former).catch((error: unknown) => {
        console.warn(`[${name}] Token revoke failed (non-fatal):`, errorText(error))
      })
    },

    hydrate(): void {
      try {
        const stored = Object.fromEntries(fields.map((field) => [field, read(field)]))
        if (fields.some((field) => !stored[field] && !optional.includes(field))) return
        stored[secret] = host.unsealSecret(read(secret))
        if (!stored[secret]) return
        connection = options.restore(stored)
        lastSyncAt = Number(read('lastSyncAt')) || null
      } catch (error) {
        console.error(`[${name}] Failed to hydrate from preferences:`, error)
      }
    },

    /** The vendor has just answered. */
    async markSynced(): Promise<void> {
      if (!connection) return
      lastSyncAt = Date.now()
      await store({ lastSyncAt: String(lastSyncAt) })
    },
  }
}
