import { z } from 'zod'
import { resolveClientCredentials } from '../client-credentials.ts'
import { bearer } from '../request.ts'
import { NotConnectedError, postForm, runOAuthLoopback } from '../sign-in/index.ts'
import { createStoredConnection } from '../stored-connection.ts'
import type { ConnectorAdapter, ConnectorHost } from '../types.ts'
import { createSlackApi, SlackAuthError } from './slack-api.ts'
import { slackTools } from './slack-tools.ts'

interface SlackConnection {
  /** The user's own, which doesn't expire. */
  accessToken: string
  teamId: string
  teamName: string
  userId: string
}

class SlackNotConfiguredError extends Error {
  override name = 'SlackNotConfiguredError'

  constructor() {
    super('Slack OAuth client credentials are not configured. Add a client ID and secret in Settings → Integrations.')
  }
}

const USER_SCOPES = [
  'channels:history',
  'channels:read',
  'groups:history',
  'groups:read',
  'im:history',
  'im:read',
  'mpim:history',
  'mpim:read',
  'search:read',
  'users:read',
]

const text = z.string().catch('')
const signedInSchema = z.object({
  authed_user: z.object({ access_token: text, id: text }).catch({ access_token: '', id: '' }),
  team: z.object({ id: text, name: text }).catch({ id: '', name: '' }),
})

export function createSlackConnector(host: ConnectorHost): ConnectorAdapter {
  const { slack } = host.addresses

  async function signIn(): Promise<SlackConnection> {
    const credentials = resolveClientCredentials(host, 'slack')
    if (!credentials) throw new SlackNotConfiguredError()
    const config = {
      ...credentials,
      provider: 'Slack',
      authEndpoint: slack.authorization,
      tokenEndpoint: slack.token,
      scopes: [],
      redirectPort: slack.redirectPort,
      // The user's token stands apart from the app's, which isn't asked for.
      tolerateMissingAccessToken: true,
      extraAuthParams: { user_scope: USER_SCOPES.join(',') },
    }
    const { raw } = await runOAuthLoopback(config, host.openAddress)
    const { authed_user: user, team } = signedInSchema.parse(raw)
    if (!user.access_token) {
      throw new Error(
        'Slack did not return a user access_token. Check that you authorized as a user, not as a workspace admin.',
      )
    }
    return { accessToken: user.access_token, teamId: team.id, teamName: team.name, userId: user.id }
  }

  const stored = createStoredConnection<SlackConnection>({
    host,
    connectorId: 'slack',
    name: 'Slack',
    secret: 'accessToken',
    fields: ['teamId', 'teamName', 'userId'],
    optional: ['teamName'],
    restore: ({ accessToken = '', teamId = '', teamName = '', userId = '' }) => ({
      accessToken,
      teamId,
      teamName,
      userId,
    }),
    label: ({ teamName, teamId }) => teamName || teamId || 'Slack',
    signIn,
    revoke: ({ accessToken }) => postForm(`${slack.api}/auth.revoke`, { token: accessToken }, bearer(accessToken)),
  })

  const tools = slackTools({
    connectorId: 'slack',
    markSynced: stored.markSynced,
    async run(work) {
      const connection = stored.get()
      if (!connection) throw new NotConnectedError('slack')
      try {
        return await work({ slack: createSlackApi(slack.api, connection.accessToken), userId: connection.userId })
      } catch (error) {
        if (error instanceof SlackAuthError && stored.get() === connection) await stored.disconnect()
        throw error
      }
    },
  })

  return {
    id: 'slack',
    displayName: 'Slack',
    status: async () => ({ ...stored.status(), configured: resolveClientCredentials(host, 'slack') !== undefined }),
    connect: stored.connect,
    disconnect: stored.disconnect,
    hydrate: stored.hydrate,
    tools: () => tools,
  }
}
