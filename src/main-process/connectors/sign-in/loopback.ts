import { createHash, randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorText } from '#shared/result.ts'
import { OAuthError } from './errors.ts'
import { renderOAuthResultPage } from './result-page.ts'
import { exchangeAuthorizationCode, type OAuthClient, type OAuthTokenResult } from './token-requests.ts'

export interface OAuthProviderConfig extends OAuthClient {
  /** The vendor's name as the user reads it. */
  provider: string
  authEndpoint: string
  scopes: readonly string[]
  /** For vendors that accept only a registered address. By default any free port. */
  redirectPort?: number
  extraAuthParams?: Record<string, string>
  /** Accepts an answer whose token stands elsewhere in it. */
  tolerateMissingAccessToken?: boolean
  /** What the browser's tab says at the end, in place of the usual sentences. */
  messages?: { connected: string; cancelled: string }
}

const PATIENCE = 5 * 60_000
/** In milliseconds, so that the last page still reaches the browser. */
const CLOSES_AFTER = 50

const secret = (bytes: number) => randomBytes(bytes).toString('base64url')

function authorizationUrl(config: OAuthProviderConfig, redirectUri: string, state: string, verifier: string): string {
  const url = new URL(config.authEndpoint)
  const parameters = {
    client_id: config.clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: config.scopes.join(' '),
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    ...config.extraAuthParams,
  }
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}

/**
 * Signs the user in to a vendor: its page opens in the browser, and leads back to a server on this machine that lives
 * only until then. The tokens never pass through the browser.
 */
export function runOAuthLoopback(
  config: OAuthProviderConfig,
  openAddress: (url: string) => Promise<void>,
): Promise<OAuthTokenResult> {
  const { provider, redirectPort = 0 } = config
  const {
    connected = `${provider} is linked. You can close this tab and head back to the app.`,
    cancelled = `Yorv didn't get permission to access ${provider}. You can close this tab.`,
  } = config.messages ?? {}
  const verifier = secret(64)
  const state = secret(16)

  return new Promise((resolve, reject) => {
    let redirectUri = ''
    const server = createServer((request, response) => {
      try {
        answer(request, response)
      } catch (error) {
        if (!response.headersSent) response.writeHead(500)
        response.end('<h1>Server error</h1>')
        fail(error)
      }
    })
    const timer = setTimeout(() => fail(new OAuthError(`Timed out waiting for ${provider} sign-in`)), PATIENCE)

    /** A promise settles once, so whatever comes later changes nothing. */
    function settle() {
      clearTimeout(timer)
      setTimeout(() => {
        server.close()
        server.closeAllConnections()
      }, CLOSES_AFTER)
    }
    function fail(error: unknown) {
      reject(error instanceof Error ? error : new OAuthError(String(error)))
      settle()
    }

    function answer(request: IncomingMessage, response: ServerResponse) {
      const reply = (status: number, html: string) => {
        response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' })
        response.end(html)
      }
      if (!request.url) return reply(400, '<h1>Bad request</h1>')
      const { pathname, searchParams } = new URL(request.url, redirectUri)
      if (pathname !== '/callback') return reply(404, '<h1>Not found</h1>')

      // Any web page can call this address, so only a caller that knows the state may end the sign-in.
      if (searchParams.get('state') !== state) return reply(400, '<h1>Invalid state</h1>')
      const error = searchParams.get('error')
      if (error !== null) {
        const description = searchParams.get('error_description')
        reply(200, renderOAuthResultPage('Connection cancelled', cancelled))
        return fail(new OAuthError(`OAuth error: ${error}${description === null ? '' : ` (${description})`}`))
      }
      const code = searchParams.get('code')
      if (!code) {
        reply(400, '<h1>Missing code</h1>')
        return fail(new OAuthError('No authorization code returned'))
      }
      reply(200, renderOAuthResultPage('Connected to Yorv', connected))
      exchangeAuthorizationCode(config, code, redirectUri, verifier).then((tokens) => {
        resolve(tokens)
        settle()
      }, fail)
    }

    server.on('error', fail)
    server.listen(redirectPort, '127.0.0.1', () => {
      redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`
      openAddress(authorizationUrl(config, redirectUri, state, verifier)).catch((error: unknown) =>
        fail(new OAuthError(`Failed to open browser: ${errorText(error)}`)),
      )
    })
    // Quitting doesn't wait for a sign-in that the user has left.
    server.unref()
    timer.unref()
  })
}
