import { z } from 'zod'
import { ask } from '../request.ts'
import { OAuthError, RefreshTokenError } from './errors.ts'

export interface OAuthClient {
  clientId: string
  /** Sent only when there is one. */
  clientSecret?: string
  tokenEndpoint: string
}

export interface OAuthTokenResult {
  /** The vendor's whole answer. */
  raw: Record<string, unknown>
  /** Empty only where a missing one is tolerated. */
  accessToken: string
  refreshToken: string | null
  /** In milliseconds; null when the vendor doesn't say. */
  expiresAt: number | null
}

export const postForm = (url: string, fields: Record<string, string>, headers: Record<string, string> = {}) =>
  ask(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', ...headers },
    body: new URLSearchParams(fields).toString(),
  })

const secretOf = ({ clientSecret }: OAuthClient): Record<string, string> =>
  clientSecret ? { client_secret: clientSecret } : {}

const refusal = async (what: string, answer: Response) =>
  `${what} failed (${answer.status}): ${await answer.text().catch(() => '')}`

const text = z.string().catch('')
const tokenResponseSchema = z.looseObject({
  ok: z.unknown().optional(),
  error: z.string().catch('unknown error'),
  access_token: text,
  refresh_token: text,
  expires_in: z.number().nullable().catch(null),
})

function parseTokenResponse(answer: unknown, allowEmptyAccessToken = false): OAuthTokenResult {
  const { data } = tokenResponseSchema.safeParse(answer)
  if (!data) throw new OAuthError('Token response missing access_token')
  // Some services report failures with status 200.
  if (data.ok === false) throw new OAuthError(`Token endpoint returned error: ${data.error}`)
  if (!data.access_token && !allowEmptyAccessToken) throw new OAuthError('Token response missing access_token')
  return {
    raw: answer as Record<string, unknown>,
    accessToken: data.access_token,
    refreshToken: data.refresh_token || null,
    expiresAt: data.expires_in === null ? null : Date.now() + data.expires_in * 1000,
  }
}

const readJson = (answer: Response): Promise<unknown> =>
  answer.json().catch(() => {
    throw new OAuthError('Token endpoint returned no JSON')
  })

export async function exchangeAuthorizationCode(
  client: OAuthClient & { tolerateMissingAccessToken?: boolean },
  code: string,
  redirectUri: string,
  codeVerifier: string,
): Promise<OAuthTokenResult> {
  const answer = await postForm(client.tokenEndpoint, {
    grant_type: 'authorization_code',
    code,
    redirect_uri: redirectUri,
    client_id: client.clientId,
    ...secretOf(client),
    code_verifier: codeVerifier,
  })
  if (!answer.ok) throw new OAuthError(await refusal('Token exchange', answer))
  return parseTokenResponse(await readJson(answer), client.tolerateMissingAccessToken)
}

/** The vendor is busy or broken, which says nothing about the token. */
const isPassing = (status: number) => status >= 500 || status === 408 || status === 429

export async function refreshOAuthToken(client: OAuthClient, refreshToken: string): Promise<OAuthTokenResult> {
  const answer = await postForm(client.tokenEndpoint, {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: client.clientId,
    ...secretOf(client),
  })
  if (!answer.ok) {
    const message = await refusal('Token refresh', answer)
    throw isPassing(answer.status) ? new OAuthError(message) : new RefreshTokenError(message)
  }
  return parseTokenResponse(await readJson(answer))
}
