import type { IncomingHttpHeaders } from 'node:http'
import { z } from 'zod'
import type { AccountService } from './accounts.ts'
import type { accountDeletions } from './deletions.ts'
import type { vaultHistory } from './history.ts'
import { decimal, digest, uuid } from './messages.ts'
import type { publications } from './publications.ts'
import { check, parseJson, Refusal } from './refusal.ts'
import type { StoredVault } from './storage.ts'
import type { VaultCatalogue } from './vaults.ts'

export interface Call {
  headers: IncomingHttpHeaders
  /** The variable parts of the path. */
  path: string[]
  query: Record<string, string>
  body: Buffer
  /** The signed-in account; empty at endpoints that are open to all. */
  account: string
}

export interface Endpoint {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  path: RegExp
  open?: true
  takes?: 'application/json' | 'application/octet-stream'
  answer(call: Call): object | null
}

interface Parts {
  accounts: AccountService
  deletions: ReturnType<typeof accountDeletions>
  vaults: VaultCatalogue
  history: ReturnType<typeof vaultHistory>
  publishing: ReturnType<typeof publications>
}

const VAULTS = '/api/sync/v1/vaults'
const DELETION_HEADER = 'x-yorv-account-deletion-operation'
const epoch = decimal(1)

const at = (path: string) => new RegExp(`^${path.replaceAll('*', '([^/]+)')}$`)
const deletionOf = ({ headers }: Call) => headers[DELETION_HEADER]?.toString()

export function endpointsOf({ accounts, deletions, vaults, history, publishing }: Parts) {
  const post = (name: string, answer: (body: unknown) => object): Endpoint => ({
    method: 'POST',
    path: at(`/api/auth/${name}`),
    open: true,
    takes: 'application/json',
    answer: ({ body }) => answer(parseJson(body.toString())),
  })
  const signedInPost = (name: string, answer: (account: string, body: unknown) => object): Endpoint => ({
    method: 'POST',
    path: at(`/api/auth/${name}`),
    takes: 'application/json',
    answer: ({ account, body }) => answer(account, parseJson(body.toString())),
  })

  /** An endpoint of one vault. Readers of another epoch have to join the vault anew. */
  const ofVault = <Query extends z.ZodRawShape>(
    method: Endpoint['method'],
    path: string,
    query: Query,
    answer: (vault: StoredVault, query: z.infer<z.ZodObject<Query>>, call: Call) => object | null,
    takes?: Endpoint['takes'],
  ): Endpoint => ({
    method,
    path: at(`${VAULTS}/*${path}`),
    takes,
    answer(call) {
      const vault = vaults.find(call.account, call.path[0]!)
      return answer(vault, check(z.strictObject(query), call.query) as z.infer<z.ZodObject<Query>>, call)
    },
  })
  const ofEpoch: typeof ofVault = (method, path, query, answer, takes) =>
    ofVault(
      method,
      path,
      query,
      (vault, values, call) => {
        if (Number(call.query.epoch) !== vault.epoch) throw new Refusal(409, 'rejoin_required')
        return answer(vault, values, call)
      },
      takes,
    )
  const revisionOf = ({ path }: Call) => [check(uuid, path[1]), check(decimal(1), path[2])] as const

  return {
    signup: post('signup', accounts.signup),
    resendConfirmation: post('resend-confirmation', accounts.resendConfirmation),
    salt: post('salt', accounts.salt),
    login: post('login', accounts.login),
    changeAccountPassword: signedInPost('change-account-password', accounts.changeAccountPassword),
    changeEncryptionPassword: signedInPost('change-encryption-password', accounts.changeEncryptionPassword),
    verifyEncryption: signedInPost('verify-encryption', accounts.verifyEncryption),
    requestPasswordReset: post('request-password-reset', accounts.requestPasswordReset),
    resetPassword: post('reset-password', (body) => accounts.resetPassword(body)),

    account: {
      method: 'GET',
      path: at('/api/account'),
      answer: ({ account }) => accounts.describe(account, vaults.bytesUsed(account)),
    },
    deleteAccount: {
      method: 'DELETE',
      path: at('/api/account'),
      answer: (call) => deletions.request(call.account, deletionOf(call)),
    },
    accountDeletionStatus: {
      method: 'GET',
      path: at('/api/account/deletion-status'),
      open: true,
      answer: (call) => deletions.status(deletionOf(call)),
    },
    accountVaults: {
      method: 'GET',
      path: at('/api/vaults'),
      answer: ({ account }) => ({ vaults: vaults.list(account).vaults }),
    },

    listVaults: { method: 'GET', path: at(VAULTS), answer: ({ account }) => vaults.list(account) },
    createVault: {
      method: 'POST',
      path: at(VAULTS),
      takes: 'application/json',
      answer: ({ account, body }) => vaults.create(account, parseJson(body.toString())),
    },
    describeVault: ofVault('GET', '', {}, (vault) => vaults.describe(vault)),
    // What was decided in an earlier epoch can still be asked for.
    receipt: ofVault('GET', '/operations/*', { epoch, digest }, (vault, query, { path }) =>
      publishing.receipt(vault.id, path[1]!, query.digest),
    ),
    reserve: ofVault(
      'POST',
      '/reservations',
      {},
      (vault, _query, { body }) => publishing.reserve(vault, body),
      'application/json',
    ),
    publish: ofVault(
      'POST',
      '/publications',
      {},
      (vault, _query, { body }) => publishing.publish(vault, body),
      'application/json',
    ),
    upload: ofEpoch(
      'PUT',
      '/candidates/*',
      { epoch },
      (vault, _query, { path, headers, body }) =>
        publishing.upload(vault, path[1]!, headers['x-yorv-operation-id'], headers['x-yorv-request-digest'], body),
      'application/octet-stream',
    ),
    changes: ofEpoch('GET', '/changes', { epoch, cursor: decimal(0), limit: decimal(1, 100) }, (vault, query) =>
      history.changes(vault, query.cursor, query.limit),
    ),
    checkpoint: ofEpoch(
      'GET',
      '/checkpoint',
      { epoch, headRevision: decimal(0), afterItemId: z.union([z.literal(''), uuid]), limit: decimal(1, 50) },
      (vault, query) => history.checkpoint(vault, query.headRevision, query.afterItemId, query.limit),
    ),
    integrity: ofEpoch(
      'GET',
      '/integrity',
      { epoch, afterRevision: decimal(0), limit: decimal(1, 20) },
      (vault, query) => history.integrity(vault, query.afterRevision, query.limit),
    ),
    download: ofEpoch('GET', '/items/*/revisions/*', { epoch }, (vault, _query, call) =>
      history.download(vault.id, ...revisionOf(call)),
    ),
    restore: ofEpoch(
      'PUT',
      '/items/*/revisions/*',
      { epoch },
      (vault, _query, call) => history.restore(vault.id, ...revisionOf(call), call.body),
      'application/octet-stream',
    ),
  } satisfies Record<string, Endpoint>
}

export type EndpointName = keyof ReturnType<typeof endpointsOf>
