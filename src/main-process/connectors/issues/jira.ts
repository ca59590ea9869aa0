import { resolveClientCredentials } from '../client-credentials.ts'
import { ask } from '../request.ts'
import {
  createAccessTokens,
  NotConnectedError,
  refreshOAuthToken,
  runOAuthLoopback,
  runWithRetry,
  type OAuthClient,
  type RenewableConnection,
} from '../sign-in/index.ts'
import { createStoredConnection } from '../stored-connection.ts'
import type { ConnectorAdapter, ConnectorHost } from '../types.ts'
import { findJiraSite, JiraAuthError, searchJiraIssues, type JiraSite } from './jira-api.ts'
import { jiraTools } from './jira-tools.ts'

interface JiraConnection extends RenewableConnection, JiraSite {
  accountEmail: string
}

class JiraNotConfiguredError extends Error {
  override name = 'JiraNotConfiguredError'

  constructor() {
    super('Jira OAuth client credentials are not configured. Add a client ID and secret in Settings → Integrations.')
  }
}

function jiraLabel({ siteUrl }: JiraSite): string {
  if (URL.canParse(siteUrl)) return new URL(siteUrl).hostname
  console.warn('[jiraService] URL parsing failed for siteUrl')
  return siteUrl || 'Jira'
}

export function createJiraConnector(host: ConnectorHost): ConnectorAdapter {
  const { jira } = host.addresses

  function client(): OAuthClient {
    const credentials = resolveClientCredentials(host, 'jira')
    if (!credentials) throw new JiraNotConfiguredError()
    return { ...credentials, tokenEndpoint: jira.token }
  }

  async function signIn(): Promise<JiraConnection> {
    const config = {
      ...client(),
      provider: 'Jira',
      authEndpoint: jira.authorization,
      scopes: ['read:jira-user', 'read:jira-work', 'offline_access'],
      redirectPort: jira.redirectPort,
      extraAuthParams: { audience: new URL(jira.api).hostname, prompt: 'consent' },
    }
    const { accessToken, refreshToken, expiresAt } = await runOAuthLoopback(config, host.openAddress)
    if (!refreshToken || !expiresAt) {
      throw new Error(
        'Atlassian did not return a refresh_token. Check that `offline_access` is in the scope list and reconnect.',
      )
    }
    const site = await findJiraSite(jira.api, accessToken)
    return { ...site, refreshToken, accountEmail: '', accessToken, accessTokenExpiresAt: expiresAt }
  }

  async function revoke({ refreshToken }: JiraConnection): Promise<void> {
    const { clientId, clientSecret } = client()
    await ask(jira.revocation, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        client_id: clientId,
        client_secret: clientSecret,
        token: refreshToken,
        token_type_hint: 'refresh_token',
      }),
    })
  }

  const stored = createStoredConnection<JiraConnection>({
    host,
    connectorId: 'jira',
    name: 'Jira',
    secret: 'refreshToken',
    fields: ['cloudId', 'siteUrl', 'accountEmail'],
    optional: ['accountEmail'],
    restore: ({ refreshToken = '', cloudId = '', siteUrl = '', accountEmail = '' }) => ({
      refreshToken,
      cloudId,
      siteUrl,
      accountEmail,
      accessToken: null,
      accessTokenExpiresAt: 0,
    }),
    label: jiraLabel,
    signIn,
    revoke,
  })
  const tokens = createAccessTokens({
    connectorId: 'jira',
    name: 'Jira',
    getConnection: stored.get,
    refresh: (refreshToken) => refreshOAuthToken(client(), refreshToken),
    persist: stored.persist,
    disconnect: stored.disconnect,
  })

  const tools = jiraTools({
    connectorId: 'jira',
    markSynced: stored.markSynced,
    run: (work) =>
      runWithRetry(
        tokens,
        (error) => error instanceof JiraAuthError,
        (accessToken) => {
          const site = stored.get()
          if (!site) throw new NotConnectedError('jira')
          return work((jql, limit) => searchJiraIssues(jira.api, accessToken, site, jql, limit))
        },
      ),
  })

  return {
    id: 'jira',
    displayName: 'Jira',
    status: async () => ({ ...stored.status(), configured: resolveClientCredentials(host, 'jira') !== undefined }),
    connect: stored.connect,
    disconnect: stored.disconnect,
    hydrate: stored.hydrate,
    tools: () => tools,
  }
}
