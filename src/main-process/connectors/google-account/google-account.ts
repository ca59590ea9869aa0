import { z } from 'zod'
import { errorText, type IpcResult } from '#shared/result.ts'
import {
  createAccessTokens,
  postForm,
  refreshOAuthToken,
  runOAuthLoopback,
  type OAuthProviderConfig,
  type RenewableConnection,
} from '../sign-in/index.ts'
import type { ConnectorHost } from '../types.ts'

interface GoogleConnection extends RenewableConnection {
  accountEmail: string
}

export interface GoogleAccountStatus {
  connected: boolean
  accountEmail: string | null
  lastSyncAt: number | null
}

export interface GoogleAccountOptions extends Pick<OAuthProviderConfig, 'provider' | 'messages'> {
  host: ConnectorHost
  connectorId: string
  /** Its preferences begin with `integrations.` and this. */
  preferences: string
  /** Begins the lines of the log. */
  name: string
  /** Names of Google scopes, without their address. */
  scopes: readonly string[]
}

export type GoogleAccount = ReturnType<typeof createGoogleAccount>

const SCOPE_ADDRESS = 'https://www.googleapis.com/auth/'
const REQUEST_TIMEOUT = 30_000
const userInfoSchema = z.object({ email: z.string().min(1) })

/** The Google account behind one connector: signed in and out, restored at the start, its token kept fresh. */
export function createGoogleAccount(options: GoogleAccountOptions) {
  const { host, connectorId, name, provider, scopes, messages } = options
  const { google } = host.addresses
  let connection: GoogleConnection | null = null
  let lastSyncAt: number | null = null

  const key = (field: 'refreshToken' | 'accountEmail' | 'lastSyncAt') => `integrations.${options.preferences}.${field}`
  /** Together, so that nothing else is written in between. */
  const store = async (values: Partial<Record<Parameters<typeof key>[0], string>>) =>
    void (await Promise.all(
      Object.entries(values).map(([field, value]) =>
        host.setPreference(key(field as Parameters<typeof key>[0]), value),
      ),
    ))

  function client() {
    const { clientId, clientSecret, token: tokenEndpoint } = google
    if (clientId && clientSecret) return { clientId, clientSecret, tokenEndpoint }
    const missing = [!clientId && 'YORV_GOOGLE_CLIENT_ID', !clientSecret && 'YORV_GOOGLE_CLIENT_SECRET']
    throw new Error(`Google sign-in is not set up: ${missing.filter(Boolean).join(' and ')} missing. See the README.`)
  }

  const persist = ({ refreshToken, accountEmail }: GoogleConnection) =>
    store({
      // Without a keystore the connection lasts as long as the program runs.
      refreshToken: host.sealSecret(refreshToken) ?? '',
      accountEmail,
      ...(lastSyncAt && { lastSyncAt: String(lastSyncAt) }),
    })

  async function fetchAccountEmail(accessToken: string): Promise<string> {
    const answer = await fetch(google.userInfo, {
      headers: { Authorization: `Bearer ${accessToken}` },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT),
    })
    if (!answer.ok) throw new Error(`Failed to fetch user info: ${answer.status}`)
    const { data } = userInfoSchema.safeParse(await answer.json().catch(() => null))
    if (!data) throw new Error('User info response had no email')
    return data.email
  }

  async function signIn(): Promise<GoogleConnection> {
    const config = {
      ...client(),
      provider,
      messages,
      authEndpoint: google.authorization,
      scopes: ['openid', ...scopes.map((scope) => SCOPE_ADDRESS + scope)],
      // Google gives a refresh token only to those who ask for consent.
      extraAuthParams: { access_type: 'offline', prompt: 'consent' },
    }
    const { accessToken, refreshToken, expiresAt } = await runOAuthLoopback(config, host.openAddress)
    if (!refreshToken || !expiresAt) {
      throw new Error('Google did not return a refresh_token. Try disconnecting and reconnecting.')
    }
    const accountEmail = await fetchAccountEmail(accessToken)
    return { refreshToken, accountEmail, accessToken, accessTokenExpiresAt: expiresAt }
  }

  async function revoke(token: string): Promise<void> {
    try {
      const answer = await postForm(google.revocation, { token })
      if (!answer.ok) throw new Error(`status ${answer.status}`)
    } catch (error) {
      console.warn(`[${name}] Token revoke failed (non-fatal):`, errorText(error))
    }
  }

  async function disconnect(): Promise<void> {
    const token = connection?.refreshToken
    connection = null
    lastSyncAt = null
    await store({ refreshToken: '', accountEmail: '', lastSyncAt: '' })
    if (token) void revoke(token)
  }

  return {
    ...createAccessTokens({
      connectorId,
      name,
      getConnection: () => connection,
      refresh: (token) => refreshOAuthToken(client(), token),
      persist,
      disconnect,
    }),
    disconnect,
    getStatus: (): GoogleAccountStatus => ({
      connected: connection !== null,
      accountEmail: connection?.accountEmail ?? null,
      lastSyncAt,
    }),
    /** Answers when the user has finished in the browser. A failure leaves the connection as it was. */
    async connect(): Promise<IpcResult<{ accountEmail: string }>> {
      try {
        const signedIn = await signIn()
        connection = signedIn
        lastSyncAt = Date.now()
        await persist(signedIn)
        return { success: true, accountEmail: signedIn.accountEmail }
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },
    /** Restores what an earlier run has stored. */
    hydrate(): void {
      try {
        const accountEmail = host.getPreference(key('accountEmail'))
        const refreshToken = accountEmail && host.unsealSecret(host.getPreference(key('refreshToken')) ?? '')
        if (!refreshToken) return
        connection = { refreshToken, accountEmail, accessToken: null, accessTokenExpiresAt: 0 }
        lastSyncAt = Number(host.getPreference(key('lastSyncAt'))) || null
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
