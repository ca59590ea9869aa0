import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { type Agent, request as httpsRequest } from 'node:https'
import { gunzipSync } from 'node:zlib'
import type { SyncService } from './service.ts'

interface Reply {
  status: number
  headers: Record<string, string | string[] | undefined>
  bytes: Buffer
  body: any
}

export const random = (bytes: number) => randomBytes(bytes).toString('base64')
export const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

/**
 * Speaks with the service as a device does, without the program: contents are whatever bytes the caller gives. Each
 * request has a connection of its own, unless there is an agent.
 */
export function plainClient(serviceNow: () => SyncService, agent: Agent | false = false) {
  function send(method: string, path: string, headers: Record<string, string> = {}, body?: string | Buffer) {
    const service = serviceNow()
    return new Promise<Reply>((resolve, reject) => {
      const ca = readFileSync(service.certificatePath)
      const request = httpsRequest(service.origin + path, { method, headers, ca, agent }, (response) => {
        const chunks: Buffer[] = []
        response.on('data', (chunk: Buffer) => chunks.push(chunk))
        response.on('error', reject)
        response.on('end', () => {
          const whole = Buffer.concat(chunks)
          const bytes = response.headers['content-encoding'] === 'gzip' ? gunzipSync(whole) : whole
          const isJson = response.headers['content-type'] === 'application/json'
          resolve({
            status: response.statusCode!,
            headers: response.headers,
            bytes,
            body: isJson ? JSON.parse(bytes.toString()) : undefined,
          })
        })
      })
      request.on('error', reject)
      request.end(body)
    })
  }

  const JSON_TYPE = { 'content-type': 'application/json' }
  const auth = (name: string, body: object, token?: string) =>
    send(
      'POST',
      `/api/auth/${name}`,
      { ...JSON_TYPE, ...(token && { authorization: `Bearer ${token}` }) },
      JSON.stringify(body),
    )

  async function newAccount() {
    const [email, key] = [`${randomUUID()}@example.com`, random(32)]
    await auth('signup', { email, accountSaltB64: random(16), accountAuthKeyB64: key })
    serviceNow().confirm(serviceNow().mails().at(-1)!.link)
    const { userId, sessionToken } = (await auth('login', { email, authKeyB64: key })).body
    const authorization = `Bearer ${sessionToken}`
    const call = (method: string, path: string, body?: string | Buffer, headers: Record<string, string> = {}) => {
      const type = { 'content-type': typeof body === 'string' ? 'application/json' : 'application/octet-stream' }
      return send(method, `/api/sync/v1/vaults${path}`, { authorization, ...(body && type), ...headers }, body)
    }
    return { email, key, userId: userId as string, token: sessionToken as string, call }
  }

  /** A cloud vault and the steps that a device takes in it. */
  async function newVault(account: Awaited<ReturnType<typeof newAccount>>, name = 'Notes') {
    const { vaultId } = (await account.call('POST', '', JSON.stringify({ operationId: randomUUID(), name }))).body
    const call = (method: string, path: string, body?: string | Buffer, headers?: Record<string, string>) =>
      account.call(method, `/${vaultId}${path}`, body, headers)

    const request = (itemId: string, expectedRevision: number, mutation: object, more: object = {}) =>
      JSON.stringify({
        protocol: 'yorv-sync-foundation/1',
        scope: { vaultId, epoch: 1 },
        operationId: randomUUID(),
        itemId,
        itemType: 'file',
        expectedRevision,
        mutation,
        ...more,
      })
    const putOf = (content: Buffer, path: string) => {
      const folders = path.split('/').slice(0, -1)
      return {
        kind: 'put',
        object: {
          kind: 'candidate',
          id: randomUUID(),
          ciphertextSha256: sha256(content),
          ciphertextBytes: content.length,
        },
        metadataCiphertext: 'AAA=',
        pathClaim: {
          leaf: sha256(path),
          ancestors: folders.map((_name, index) => sha256(folders.slice(0, index + 1).join('/'))),
        },
      }
    }
    const upload = (text: string, content: Buffer) => {
      const { operationId, mutation } = JSON.parse(text)
      const headers = { 'x-yorv-operation-id': operationId, 'x-yorv-request-digest': sha256(text) }
      return call('PUT', `/candidates/${mutation.object.id}?epoch=1`, content, headers)
    }
    const publish = async (text: string) => (await call('POST', '/publications', text)).body
    const put = async (
      itemId: string,
      expectedRevision: number,
      path: string,
      content = randomBytes(40),
      more = {},
    ) => {
      const text = request(itemId, expectedRevision, putOf(content, path), more)
      const { receipt } = (await call('POST', '/reservations', text)).body
      if (receipt) return receipt
      await upload(text, content)
      return publish(text)
    }
    const remove = (itemId: string, expectedRevision: number) =>
      publish(request(itemId, expectedRevision, { kind: 'delete' }))
    return { id: vaultId as string, call, request, putOf, upload, publish, put, remove }
  }

  return { send, auth, newAccount, newVault }
}
