import { randomBytes, randomUUID } from 'node:crypto'
import type { SyncService } from './sync-service/service.ts'

/** The service's certificate is its own, and nothing else is called in tests that use this. */
process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0'

/** A confirmed account of the service, signed in, as the engine's client takes it. */
export async function newSyncAccount(service: SyncService) {
  const email = `${randomUUID()}@example.com`
  const random = (bytes: number) => randomBytes(bytes).toString('base64')
  const call = async (name: string, body: object) => {
    const headers = { 'content-type': 'application/json' }
    const response = await fetch(`${service.origin}/api/auth/${name}`, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
    })
    return (await response.json()) as { userId: string; sessionToken: string }
  }
  const authKeyB64 = random(32)
  await call('signup', { email, accountSaltB64: random(16), accountAuthKeyB64: authKeyB64 })
  service.confirm(service.mails().at(-1)!.link)
  const { userId, sessionToken: token } = await call('login', { email, authKeyB64 })
  const account = { accountId: userId, serverOrigin: service.origin }
  return { account, requestOptions: { fetch, credential: () => ({ ...account, token }) } }
}
