import { NotConnectedError, RefreshTokenError } from './errors.ts'
import type { OAuthTokenResult } from './token-requests.ts'

/** A connection whose access tokens are short-lived. It is replaced whole by another sign-in. */
export interface RenewableConnection {
  refreshToken: string
  /** Stored only in memory. */
  accessToken: string | null
  /** In milliseconds, or 0 if there is no token. */
  accessTokenExpiresAt: number
}

interface Options<Connection extends RenewableConnection> {
  connectorId: string
  /** Begins the lines of the log. */
  name: string
  getConnection(): Connection | null
  refresh(refreshToken: string): Promise<OAuthTokenResult>
  /** Stores the connection, whose refresh token has been replaced. */
  persist(connection: Connection): unknown
  disconnect(): unknown
}

const LEAST_LIFE = 60_000
const USUAL_LIFE = 30 * 60_000

/** Keeps the access token of a connection fresh. */
export function createAccessTokens<Connection extends RenewableConnection>(options: Options<Connection>) {
  const { connectorId, name, getConnection, persist, disconnect } = options
  /** Shared by all callers: a vendor that replaces refresh tokens refuses the second use of one. */
  const refreshes = new WeakMap<Connection, Promise<string>>()

  async function refresh(connection: Connection): Promise<string> {
    try {
      const { accessToken, refreshToken, expiresAt } = await options.refresh(connection.refreshToken)
      connection.accessToken = accessToken
      connection.accessTokenExpiresAt = expiresAt ?? Date.now() + USUAL_LIFE
      if (refreshToken && refreshToken !== connection.refreshToken) {
        connection.refreshToken = refreshToken
        if (getConnection() === connection) await persist(connection)
      }
      return accessToken
    } catch (error) {
      if (error instanceof RefreshTokenError && getConnection() === connection) {
        console.warn(`[${name}] Refresh token rejected; clearing connection.`)
        await disconnect()
      }
      throw error
    }
  }

  return {
    /** Throws a RefreshTokenError after clearing the connection when the vendor refuses it. */
    async getAccessToken(): Promise<string> {
      const connection = getConnection()
      if (!connection) throw new NotConnectedError(connectorId)
      if (connection.accessToken && connection.accessTokenExpiresAt > Date.now() + LEAST_LIFE) {
        return connection.accessToken
      }
      let running = refreshes.get(connection)
      if (!running) {
        running = refresh(connection).finally(() => refreshes.delete(connection))
        refreshes.set(connection, running)
      }
      return running
    },
    /** The next call gets a new token, since the vendor has refused this one. */
    forceRefresh(): void {
      const connection = getConnection()
      if (connection) Object.assign(connection, { accessToken: null, accessTokenExpiresAt: 0 })
    },
  }
}
