import { expect, test, vi } from 'vitest'
import {
  configureSyncClientIdentity,
  createAccountClient,
  createStateSyncClient,
  createVaultsClient,
  type TransportError,
} from './index.ts'

vi.spyOn(console, 'warn').mockImplementation(() => {})

/** Each client's request to a service that always gives this response. */
function clients(status: number, body: unknown, token: string | null = 'token') {
  const sent: { url: string; headers: Record<string, string> }[] = []
  const access = {
    baseUrl: 'https://sync.example',
    getSessionToken: () => token,
    async fetcher(url: string, { headers }: RequestInit) {
      sent.push({ url, headers: headers as Record<string, string> })
      if (status === 0) throw new Error('no route')
      return new Response(status === 204 ? null : typeof body === 'string' ? body : JSON.stringify(body), { status })
    },
  }
  return {
    sent,
    vaults: createVaultsClient(access),
    account: createAccountClient(access),
    state: createStateSyncClient(access, { trigger: 'startup' }),
  }
}

const failure = (request: Promise<unknown>) =>
  request.then(
    () => 'no failure',
    ({ code, message, retryable, quota }: TransportError) => [code, message, retryable, ...(quota ? [quota] : [])],
  )
const error = (code: string, message?: string) => ({ error: { code, message } })

test.each<[number, unknown, Partial<Record<'vaults' | 'account' | 'state', unknown[]>>]>([
  [0, '', { vaults: ['network', 'no route', true], account: ['network', 'no route', false] }],
  [401, error('conflict'), { vaults: ['conflict', 'HTTP 401', false], state: ['auth', 'HTTP 401', false] }],
  [401, '<html>', { vaults: ['auth', 'HTTP 401', false], account: ['auth', 'HTTP 401', false] }],
  [404, error('auth', 'm'), { account: ['not_found', 'm', false], state: ['auth', 'm', false] }],
  [404, error('server'), { vaults: ['not_found', 'HTTP 404', false], state: ['server', 'HTTP 404', false] }],
  [429, '', { vaults: ['server', 'HTTP 429', true], state: ['network', 'HTTP 429', true] }],
  [500, error('auth', 'm'), { account: ['auth', 'm', false], vaults: ['auth', 'm', true] }],
  [413, '', { vaults: ['quota_exceeded', 'HTTP 413', false] }],
  [
    413,
    { ...error('storage_quota_exceeded', 'full'), plan: 'free', used: 5 },
    { vaults: ['quota_exceeded', 'full', false, { plan: 'free', used: 5, limit: null }] },
  ],
])('what each client makes of %s %j', async (status, body, expected) => {
  const { vaults, account, state } = clients(status, body)
  const failures = {
    vaults: await failure(vaults.listVaults()),
    account: await failure(account.fetchAccount()),
    state: await failure(state.push('v', [])),
  }
  expect(failures).toMatchObject(expected)
})

test.each([{}, { vaults: 'many' }, { vaults: [null] }, { vaults: [{ id: 1, name: 'Notes' }] }])(
  'cloud vaults answered with %j are a failure of the service',
  async (body) => {
    const { vaults } = clients(200, body)
    for (const request of [vaults.listVaults(), vaults.createVault('Notes')])
      expect((await failure(request))[0]).toBe('server')
  },
)

test.each<[number, unknown, string]>([
  [204, '', 'completed'],
  [202, { status: 'in_progress' }, 'in_progress'],
  [202, '', 'unknown'],
])('the deletion of an account answered with %s %j', async (status, body, outcome) => {
  const { account, sent } = clients(status, body)
  expect(await account.deleteAccount('operation')).toBe(outcome)
  expect(sent[0]!.headers).toEqual({
    authorization: 'Bearer token',
    'x-yorv-account-deletion-operation': 'operation',
  })
})

test('a deletion can be followed without a session, and only known answers count', async () => {
  expect(await clients(200, { status: 'completed' }, null).account.getAccountDeletionStatus('o')).toBe('completed')
  expect(await failure(clients(200, { status: 'deleted' }, null).account.getAccountDeletionStatus('o'))).toEqual([
    'server',
    'Invalid account deletion status response.',
    false,
  ])
  const signedOut = clients(200, {}, null)
  expect(await failure(signedOut.account.fetchAccount())).toEqual(['auth', 'not authenticated', false])
  expect(signedOut.sent).toEqual([])
})

test('requests say who asks, in labels that fit into a header', async () => {
  configureSyncClientIdentity({ platform: 'linux', arch: ' x\n64 ', instance: 'short', version: 'v'.repeat(99) })
  const { state, sent } = clients(200, {})
  await state.pull('a b', 7)
  expect(sent).toEqual([
    {
      url: 'https://sync.example/api/state/pull?vault=a+b&since=7',
      headers: {
        'x-yorv-client-os': 'Linux',
        'x-yorv-client-platform': 'linux',
        'x-yorv-client-arch': 'x64',
        'x-yorv-client-version': 'v'.repeat(80),
        'x-yorv-sync-trigger': 'startup',
        'content-type': 'application/json',
        authorization: 'Bearer token',
      },
    },
  ])
})
