import type { IncomingHttpHeaders } from 'node:http'
import { z } from 'zod'
import type { AccountService } from './accounts.ts'
import type { BlobStore } from './blobs.ts'
import type { accountDeletions } from './deletions.ts'
import type { FirstConnections } from './first-connections.ts'
import type { vaultHistory } from './history.ts'
import type { LyingPublications } from './lies.ts'
import { decimal, digest, uuid } from './messages.ts'
import { check, parseJson, Refusal } from './refusal.ts'
import type { StateStore } from './states.ts'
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
  /** Whether the request may be larger than usual. */
  isLarge?: true
  answer(call: Call): object | null
}

interface Parts {
  accounts: AccountService
  deletions: ReturnType<typeof accountDeletions>
  vaults: VaultCatalogue
  history: ReturnType<typeof vaultHistory>
  publishing: LyingPublications
  blobs: BlobStore
  connections: FirstConnections
  states: StateStore
}

const VAULTS = '/api/sync/v1/vaults'
const DELETION_HEADER = 'x-yorv-account-deletion-operation'
const epoch = decimal(1)

const at = (path: string) => new RegExp(`^${path.replaceAll('*', '([^/]+)')}$`)
const deletionOf = ({ headers }: Call) => headers[DELETION_HEADER]?.toString()

export function endpointsOf(parts: Parts) {
  const { accounts, deletions, vaults, history, publishing } = parts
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
    ...blobEndpoints(parts),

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
      answer: ({ account }) => ({ vaults: parts.blobs.listVaults(account) }),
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

const LEASE_HEADER = 'x-yorv-first-connect-execution'
const BATCH_HEADER = 'x-yorv-setup-batch'

/** The older engine's endpoints. */
function blobEndpoints({ vaults, blobs, connections, states }: Parts) {
  const json = ({ body }: Call) => parseJson(body.toString())
  const leaseOf = ({ headers }: Call) => headers[LEASE_HEADER]?.toString()
  const handleOf = ({ headers }: Call) => headers[BATCH_HEADER]?.toString()
  const id = (call: Call, place = 0) => decodeURIComponent(call.path[place]!)
  const endpoint = (
    method: Endpoint['method'],
    path: string,
    answer: Endpoint['answer'],
    takes?: Endpoint['takes'],
  ): Endpoint => ({ method, path: at(path), answer, takes, isLarge: true })
  const withBody = (method: 'POST' | 'PUT', path: string, answer: Endpoint['answer']) =>
    endpoint(method, path, answer, 'application/json')
  const number = (text: string | undefined) => check(decimal(0), text)

  /** A batch is found by its own id or by that of the client's operation. */
  const ofBatch = (by: 'id' | 'operation') => {
    const path = `/api/vaults/*/initial-upload-batches/${by === 'id' ? '' : 'by-operation/'}*`
    const batch = (call: Call) => [call.account, id(call), id(call, 1), handleOf(call), by] as const
    return [
      endpoint('GET', path, (call) => connections.status(...batch(call))),
      withBody('PUT', `${path}/blobs/*`, (call) => connections.stage([...batch(call)], id(call, 2), json(call))),
      endpoint('POST', `${path}/commit`, (call) => connections.commit(...batch(call))),
      endpoint('DELETE', path, (call) => connections.abort(...batch(call))),
    ] as const
  }
  const [batchStatus, stageItem, commitBatch, abortBatch] = ofBatch('id')
  const [operationStatus, stageOperationItem, commitOperation, abortOperation] = ofBatch('operation')

  return {
    createBlobVault: withBody('POST', '/api/vaults', (call) =>
      blobs.createVault(call.account, json(call), vaults.count(call.account) + blobs.listVaults(call.account).length),
    ),
    renameBlobVault: withBody('PUT', '/api/vaults/*', (call) => blobs.renameVault(call.account, id(call), json(call))),
    deleteBlobVault: endpoint('DELETE', '/api/vaults/*', (call) => blobs.deleteVault(call.account, id(call))),
    manifest: endpoint('GET', '/api/vaults/*/manifest', (call) =>
      blobs.manifest(call.account, id(call), call.query.since === undefined ? undefined : number(call.query.since)),
    ),
    uploadBlob: withBody('PUT', '/api/blobs/*', (call) =>
      blobs.upload(call.account, id(call), json(call), leaseOf(call)),
    ),
    downloadBlob: endpoint('GET', '/api/blobs/*', (call) => blobs.download(call.account, id(call))),
    deleteBlob: endpoint('DELETE', '/api/blobs/*', (call) =>
      blobs.delete(call.account, id(call), number(call.query.prevVersion), leaseOf(call)),
    ),
    downloadBlobs: withBody('POST', '/api/vaults/*/blobs/batch-download', (call) =>
      blobs.downloadMany(call.account, id(call), json(call)),
    ),
    blobVersions: endpoint('GET', '/api/blobs/*/versions', (call) => blobs.versions(call.account, id(call))),
    downloadVersion: endpoint('GET', '/api/blobs/*/versions/*', (call) =>
      blobs.downloadVersion(call.account, id(call), number(call.path[1])),
    ),
    trash: endpoint('GET', '/api/trash', ({ account }) => blobs.trash(account)),
    emptyTrash: endpoint('DELETE', '/api/trash', ({ account }) => blobs.emptyTrash(account)),
    restoreFromTrash: endpoint('POST', '/api/trash/*/restore', (call) => blobs.restore(call.account, id(call))),
    purgeFromTrash: endpoint('DELETE', '/api/trash/*', (call) => blobs.purge(call.account, id(call))),

    beginFirstConnection: withBody('POST', '/api/vaults/*/first-connect-execution', (call) =>
      connections.begin(call.account, id(call), json(call)),
    ),
    renewFirstConnection: endpoint('PUT', '/api/vaults/*/first-connect-execution', (call) =>
      connections.renew(call.account, id(call), leaseOf(call)),
    ),
    finishFirstConnection: endpoint('DELETE', '/api/vaults/*/first-connect-execution', (call) =>
      connections.finish(call.account, id(call), leaseOf(call)),
    ),
    prepareBatch: withBody('POST', '/api/vaults/*/initial-upload-batches', (call) =>
      connections.prepare(call.account, id(call), json(call), leaseOf(call)),
    ),
    batchStatus,
    stageItem,
    commitBatch,
    abortBatch,
    operationStatus,
    stageOperationItem,
    commitOperation,
    abortOperation,

    pushState: withBody('POST', '/api/state/push', (call) => states.push(call.account, json(call))),
    pullState: endpoint('GET', '/api/state/pull', ({ account, query }) =>
      states.pull(account, query.vault ?? '', number(query.since)),
    ),
  } satisfies Record<string, Endpoint>
}

export type EndpointName = keyof ReturnType<typeof endpointsOf>
