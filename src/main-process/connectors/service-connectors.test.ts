import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { serviceAddresses } from '../service-addresses.ts'
import { createServiceConnectors } from './service-connectors.ts'
import type { ConnectorHost } from './types.ts'

interface Asked {
  method: string
  path: string
  query: URLSearchParams
  token: string | undefined
  body: string
}

type Answers = Record<string, (asked: Asked) => unknown>

const REFUSED = Symbol('401')
let server: Server
let answers: Answers
let asked: Asked[]
let preferences: Map<string, string>
let host: ConnectorHost

beforeEach(async () => {
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  asked = []
  answers = {}
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://x')
    let body = ''
    for await (const piece of request) body += piece
    const token = request.headers.authorization?.replace('Bearer ', '')
    const entry = { method: request.method!, path: pathname, query: searchParams, token, body }
    asked.push(entry)
    const answer = answers[pathname]?.(entry)
    response.writeHead(answer === REFUSED ? 401 : answer === undefined ? 404 : 200)
    response.end(answer === REFUSED ? 'expired' : JSON.stringify(answer ?? null))
  }
  server = createServer((request, response) => void serve(request, response))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const addresses = serviceAddresses({
    YORV_GOOGLE_BASE_URL: address,
    YORV_SLACK_BASE_URL: address,
    YORV_ATLASSIAN_BASE_URL: address,
    YORV_GOOGLE_CLIENT_ID: 'id',
    YORV_GOOGLE_CLIENT_SECRET: 'secret',
  })
  preferences = new Map()
  host = {
    addresses: {
      ...addresses,
      slack: { ...addresses.slack, redirectPort: 0 },
      jira: { ...addresses.jira, redirectPort: 0 },
    },
    sealSecret: (text) => text && `sealed ${text}`,
    unsealSecret: (text) => text.replace('sealed ', ''),
    getPreference: (key) => preferences.get(key) ?? null,
    setPreference: async (key, value) => void preferences.set(key, value),
    // The user agrees at once.
    async openAddress(url) {
      const { searchParams } = new URL(url)
      const query = new URLSearchParams({ code: 'agreed', state: searchParams.get('state')! })
      asked.push({ method: 'OPEN', path: new URL(url).pathname, query: searchParams, token: undefined, body: '' })
      await fetch(`${searchParams.get('redirect_uri')}?${query}`)
    },
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  server.closeAllConnections()
  server.close()
})

const store = (connectorId: string, fields: Record<string, string>) => {
  for (const [field, value] of Object.entries(fields)) preferences.set(`integrations.${connectorId}.${field}`, value)
}
/** Creates the connectors as a start of the program does. */
function start() {
  const services = createServiceConnectors(host)
  for (const connector of services.connectors.listConnectors()) connector.hydrate()
  return { ...services, get: (id: string) => services.connectors.getConnector(id)! }
}
const requestsTo = (path: string) => asked.filter((entry) => entry.path === path)

test('with nothing connected no tool is offered, and a call says so without a request', async () => {
  const { tools, get } = start()
  expect(tools.listAll().map(({ name }) => name)).toEqual([
    'gmail.search_recent_unread',
    'gmail.list_important_threads',
    'gmail.get_unread_count',
    'slack.list_mentions',
    'slack.list_unread_dms',
    'slack.list_active_channels',
    'jira.list_my_open_issues',
    'jira.list_due_today',
    'jira.list_recent_status_changes',
  ])
  expect(await tools.listConnected()).toEqual([])
  for (const id of ['gmail', 'slack', 'jira']) {
    const name = tools.listByConnector(id)[0]!.name
    expect(await tools.call(name)).toEqual({ success: false, error: `${id} is not connected`, needsReauth: true })
  }
  expect(await tools.call('gmail.dance')).toEqual({ success: false, error: 'Unknown tool: gmail.dance' })
  store('slack', { clientId: '<your client id>', clientSecret: 'sealed s' })
  expect(await get('slack').status()).toMatchObject({ connected: false, configured: false })
  expect(await get('slack').connect()).toEqual({
    success: false,
    error: 'Slack OAuth client credentials are not configured. Add a client ID and secret in Settings → Integrations.',
  })
  expect(asked).toEqual([])
})

test('chat: sign-in, mentions, the next start, and a token that was revoked', async () => {
  store('slack', { clientId: 'app', clientSecret: 'sealed app secret' })
  answers['/api/oauth.v2.access'] = () => ({
    ok: true,
    authed_user: { id: 'U1', access_token: 'user token' },
    team: { id: 'T1', name: 'Garden' },
  })
  expect(await start().get('slack').connect()).toEqual({ success: true, accountLabel: 'Garden' })
  expect(requestsTo('/oauth/v2/authorize')[0]!.query.get('user_scope')).toContain('search:read,users:read')
  expect(new URLSearchParams(requestsTo('/api/oauth.v2.access')[0]!.body).get('client_secret')).toBe('app secret')
  expect(preferences.get('integrations.slack.accessToken')).toBe('sealed user token')

  const { tools, get } = start()
  expect((await tools.listConnected()).map(({ connectorId }) => connectorId)).toEqual(['slack', 'slack', 'slack'])
  answers['/api/search.messages'] = () => ({
    ok: true,
    messages: { matches: [{ channel: { id: 'C', name: 'all' }, ts: '1700000000.123456', text: 'Hello', user: 'U2' }] },
  })
  expect(await tools.call('slack.list_mentions', { limit: 99, hours: '3' })).toEqual({
    success: true,
    output: [
      {
        channelId: 'C',
        channelName: 'all',
        messageTs: '1700000000.123456',
        text: 'Hello',
        permalink: null,
        fromUserId: 'U2',
        receivedAt: 1700000000123,
      },
    ],
  })
  const [search] = requestsTo('/api/search.messages')
  const fields = new URLSearchParams(search!.body)
  expect([search!.token, fields.get('count'), fields.get('query')]).toEqual([
    'user token',
    '25',
    expect.stringMatching(/^<@U1> after:\d{4}-\d\d-\d\d$/),
  ])

  answers['/api/search.messages'] = () => ({ ok: false, error: 'token_revoked' })
  expect(await tools.call('slack.list_mentions')).toEqual({ success: false, error: 'Slack auth error: token_revoked' })
  expect(await get('slack').status()).toMatchObject({ connected: false, configured: true })
  expect(await tools.call('slack.list_mentions')).toMatchObject({ needsReauth: true })
  expect(preferences.get('integrations.slack.accessToken')).toBe('')
})

test('chat: direct messages are asked for one by one, until there are enough', async () => {
  store('slack', { accessToken: 'sealed t', teamId: 'T', userId: 'U' })
  answers['/api/conversations.list'] = ({ query }) => ({
    ok: true,
    channels:
      query.get('types') === 'im'
        ? [{ id: 'D0' }, { id: 'D1', user: 'U1' }, { id: 'D2', user: 'U2' }, { id: 'D3', user: 'U3' }]
        : [
            { id: 'C1', name: 'quiet' },
            { id: 'C2', name: 'busy', unread_count_display: 3, is_member: true },
          ],
  })
  answers['/api/conversations.info'] = ({ query }) => ({
    ok: true,
    channel: { unread_count_display: query.get('channel') === 'D1' ? 0 : 2, latest: { ts: '1' } },
  })
  const { tools } = start()
  expect(await tools.call('slack.list_unread_dms', { limit: 1 })).toEqual({
    success: true,
    output: [{ channelId: 'D2', userId: 'U2', userName: null, unreadCount: 2, lastMessageTs: '1' }],
  })
  expect(requestsTo('/api/conversations.info')).toHaveLength(2)
  expect(await tools.call('slack.list_active_channels')).toEqual({
    success: true,
    output: [{ channelId: 'C2', name: 'busy', unreadCount: 3, isMember: true }],
  })
  expect(requestsTo('/api/conversations.list')[1]!.query.get('limit')).toBe('30')
})

test('issues: the site is found, and a refused token is renewed once', async () => {
  store('jira', { clientId: 'app', clientSecret: 'sealed s' })
  let issued = 0
  answers['/oauth/token'] = () => ({
    access_token: `access ${++issued}`,
    refresh_token: `refresh ${issued}`,
    expires_in: 3600,
  })
  answers['/oauth/token/accessible-resources'] = () => [
    { id: 'wiki', url: 'https://wiki.example', scopes: ['read:page'] },
    { id: 'cloud', url: 'https://garden.example', scopes: ['read:jira-work'] },
  ]
  const { tools, get } = start()
  expect(await get('jira').connect()).toEqual({ success: true, accountLabel: 'garden.example' })

  const path = '/ex/jira/cloud/rest/api/3/search/jql'
  const status = { name: 'Open', statusCategory: { key: 'undefined' } }
  answers[path] = ({ token }) =>
    token === 'access 1'
      ? REFUSED
      : {
          issues: [
            { id: '1', key: 'G-1', fields: { summary: 'Weed', status } },
            { id: '2', key: 'G-2', fields: {} },
          ],
        }
  expect(await tools.call('jira.list_due_today', { limit: 100 })).toEqual({
    success: true,
    output: [
      {
        id: '1',
        key: 'G-1',
        summary: 'Weed',
        status: 'Open',
        statusCategory: 'todo',
        assignee: null,
        priority: null,
        dueDate: null,
        updated: '',
        url: 'https://garden.example/browse/G-1',
      },
      expect.objectContaining({ status: '', statusCategory: 'unknown' }),
    ],
  })
  expect(JSON.parse(requestsTo(path)[1]!.body)).toMatchObject({ maxResults: 50 })
  expect(preferences.get('integrations.jira.refreshToken')).toBe('sealed refresh 2')

  answers[path] = () => REFUSED
  expect(await tools.call('jira.list_due_today')).toEqual({
    success: false,
    error: 'Jira auth rejected (401): expired',
  })
  answers['/oauth/token'] = () => REFUSED
  expect(await tools.call('jira.list_due_today')).toMatchObject({ needsReauth: true })
  expect(await get('jira').status()).toMatchObject({ connected: false })
})

test('mail: messages by their headers, and the number of unread ones', async () => {
  store('gmail', { refreshToken: 'sealed r', accountEmail: 'ada@garden.example' })
  answers['/token'] = () => ({ access_token: 'a', expires_in: 3600 })
  const base = '/gmail/v1/users/me'
  answers[`${base}/messages`] = () => ({ messages: [{ id: '1' }, { id: '2' }] })
  const headers = [
    { name: 'subject', value: 'Seeds' },
    { name: 'From', value: 'Bo' },
  ]
  answers[`${base}/messages/1`] = () => ({
    id: '1',
    threadId: 't',
    internalDate: '1700000000000',
    payload: { headers },
  })
  answers[`${base}/messages/2`] = () => ({ id: '2', threadId: 't', snippet: 'Hi' })
  answers[`${base}/labels/INBOX`] = () => ({ messagesUnread: 7 })
  const { tools } = start()
  expect(await tools.call('gmail.search_recent_unread', { days: 2.9, limit: 0 })).toEqual({
    success: true,
    output: [
      { id: '1', threadId: 't', subject: 'Seeds', from: 'Bo', snippet: '', receivedAt: 1700000000000 },
      { id: '2', threadId: 't', subject: '(no subject)', from: '', snippet: 'Hi', receivedAt: expect.any(Number) },
    ],
  })
  const { query } = requestsTo(`${base}/messages`)[0]!
  expect([query.get('q'), query.get('maxResults')]).toEqual(['is:unread newer_than:2d', '1'])
  expect(requestsTo(`${base}/messages/1`)[0]!.query.getAll('metadataHeaders')).toEqual(['Subject', 'From'])
  expect(await tools.call('gmail.get_unread_count')).toEqual({ success: true, output: { count: 7 } })
})
