import { readFileSync } from 'node:fs'
import { request } from 'node:https'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { appStore } from '#core/workspace/index.ts'
import { emptyHealthReport, type Fetcher, type SyncSessionRecord } from '#shared/sync/service/index.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createSyncSessionStore } from './session-store.ts'
import { createSyncScheduler } from './sync-scheduler.ts'
import { syncStore, type SyncStorePort } from './store-port.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())

/** The program's requests, with trust in the service's certificate. */
const fetcher: Fetcher = (url, { method, headers, body }) =>
  new Promise((resolve, reject) => {
    const options = { method, headers: headers as Record<string, string>, ca: readFileSync(service.certificatePath) }
    const sent = request(url, options, (response) => {
      const chunks: Buffer[] = []
      response.on('data', (chunk: Buffer) => chunks.push(chunk))
      response.on('end', () => resolve(new Response(Buffer.concat(chunks), { status: response.statusCode })))
    })
    sent.on('error', reject)
    sent.end(body)
  })

/** A window whose main process keeps one session. */
function newWindow(stored: SyncSessionRecord | null = null) {
  const kept = { session: stored }
  const port: SyncStorePort = {
    ...syncStore(),
    getServiceOrigin: async () => service.origin,
    loadSession: async () => kept.session,
    async saveSession(session) {
      kept.session = { ...session, savedAt: Date.now() }
      return { ok: true }
    },
    async clearSession() {
      kept.session = null
    },
  }
  const store = createSyncSessionStore({ port: () => port, fetcher })
  return { kept, port, state: () => store.getState() }
}

async function signUp(email: string) {
  const window = newWindow()
  await window.state().hydrateFromKeychain()
  await window.state().doSignup(email, 'account password')
  service.confirm(service.mails().findLast(({ recipient }) => recipient === email)!.link)
  return window
}

test('a new account gets its vault password once, and opens with it after each sign-in and start', async () => {
  const first = await signUp('ada@example.com')
  await first.state().completeConfirmation()
  expect(first.state()).toMatchObject({ authStatus: 'logged_in', session: { vaultKey: null, wrappedVaultKey: null } })
  // The link was clicked twice.
  await first.state().completeConfirmation()
  expect(first.state()).toMatchObject({ authStatus: 'logged_in', errorMessage: null })
  const second = newWindow(first.kept.session)
  await second.state().hydrateFromKeychain()

  await first.state().doSetVaultPassword('vault password')
  const { vaultKey } = first.state().session!
  expect(vaultKey).toHaveLength(32)

  // This one does not know of the password yet, and a new key would make all data of the first unreadable.
  await expect(second.state().doSetVaultPassword('another')).rejects.toThrow('already has a vault password')
  expect(second.state().session!.vaultKey).toBeNull()

  await first.state().doLogout()
  expect(first.kept.session).toBeNull()
  expect(first.state()).toMatchObject({ authStatus: 'logged_out', session: null, workerUrl: service.origin })

  await first.state().doLogin('ada@example.com', 'account password')
  expect(first.state().session!.vaultKey).toBeNull()
  await expect(first.state().unlockWithEncryptionPassword('wrong')).rejects.toThrow()
  expect(first.state().errorMessage).toBe('Wrong vault password. Please try again.')
  await first.state().unlockWithEncryptionPassword('vault password')
  expect(first.state().session!.vaultKey).toEqual(vaultKey)

  const restarted = newWindow(first.kept.session)
  restarted.port.getVaultConnections = () => Promise.reject(new Error('An interrupted sync waits for a review.'))
  await restarted.state().hydrateFromKeychain()
  expect(restarted.state()).toMatchObject({ authStatus: 'logged_in', session: { vaultKey } })
  await vi.waitFor(() => expect(restarted.state().accountInfo).toMatchObject({ plan: 'standard' }))
})

test('a sign-up is confirmed only by the service', async () => {
  const window = newWindow()
  await window.state().hydrateFromKeychain()
  await window.state().doSignup('eve@example.com', 'account password')
  await window.state().completeConfirmation()
  expect(window.state()).toMatchObject({
    authStatus: 'confirmation_pending',
    session: null,
    errorMessage: 'Email not confirmed yet. Click the link in your inbox first.',
  })
  service.play({ endpoint: 'login', fault: { kind: 'refuse', status: 503, code: 'server' } })
  await window.state().checkConfirmation()
  expect(window.state().errorMessage).toMatch("Couldn't reach Yorv right now.")
  service.play({ endpoint: 'resendConfirmation', fault: { kind: 'refuse', status: 503, code: 'server' } })
  await window.state().checkConfirmation()
  expect(await window.state().resendConfirmation()).toBe(false)
  expect(window.state().errorMessage).toMatch("Couldn't reach Yorv right now.")
  expect(await window.state().resendConfirmation()).toBe(true)

  await window.state().doSignup('eve@example.com', 'account password')
  expect(window.state().errorMessage).toBe("Couldn't create account. Try signing in instead.")
  await window.state().doLogin('eve@example.com', 'wrong password')
  expect(window.state()).toMatchObject({ authStatus: 'error', errorMessage: 'Incorrect email or password.' })
})

test('a forgotten password is replaced through the mailed link', async () => {
  const window = await signUp('bob@example.com')
  window.state().cancelConfirmation()
  await window.state().requestPasswordReset('bob@example.com')
  expect(window.state().passwordResetStatus).toBe('email_sent')
  const { link } = service.mails().at(-1)!
  window.state().setPasswordResetToken(new URL(link).searchParams.get('token')!)
  await window.state().resetPassword('new password')
  expect(window.state().passwordResetStatus).toBe('done')
  await window.state().doLogin('bob@example.com', 'new password')
  expect(window.state().authStatus).toBe('logged_in')
})

test('a sign-in by hand outlives the stored session that the keyring gives late', async () => {
  const window = await signUp('dan@example.com')
  await window.state().checkConfirmation()
  const stored = { ...window.kept.session!, email: 'old@example.com' }

  const restarted = newWindow()
  let give!: (session: SyncSessionRecord) => void
  restarted.port.loadSession = () => new Promise((resolve) => (give = resolve))
  const restored = restarted.state().hydrateFromKeychain()
  await vi.waitFor(() => expect(give).toBeDefined())
  await restarted.state().doLogin('dan@example.com', 'account password')
  give(stored)
  await restored
  expect(restarted.state().session!.email).toBe('dan@example.com')
})

test('a folder that outlived its session blocks nothing, and is connected again after the next sign-in', async () => {
  await (await signUp('fay@example.com')).state().checkConfirmation()
  const binding = { localPath: '/disk/vault', remoteVaultId: 'vault-1' }
  appStore.setState({ vaultPath: '/link' })
  const window = newWindow()
  window.port.canManageSyncRuns = () => true
  window.port.getVaultConnections = async () => ({ '/disk/vault': 'vault-1', '/link': 'vault-1' })
  window.port.getSyncHealthEvidence = async () => ({ ...emptyHealthReport(true), binding })
  window.port.getConnectionStatus = async () => ({ ok: true, status: null })
  await window.state().hydrateFromKeychain()
  expect(window.state().canChangeSyncEndpoint()).toBe(true)

  await window.state().doLogin('fay@example.com', 'account password')
  expect(window.state().getSyncHealth().label).not.toMatch(/not connected|unavailable/)
  appStore.setState({ vaultPath: null })
})

test('what changes while sync is being paused starts no sync', async () => {
  const binding = { localPath: '/vault', remoteVaultId: 'vault-1' }
  appStore.setState({ vaultPath: '/vault' })
  const scheduler = createSyncScheduler()
  const port: SyncStorePort = {
    ...syncStore(),
    async setBindingPaused() {
      scheduler.trigger('file-change')
      return { ok: true, controls: { pausedBindings: [binding], isInterrupted: false } }
    },
  }
  const store = createSyncSessionStore({ port: () => port, fetcher, scheduler })
  store.setState({ vaultConnections: { '/vault': 'vault-1' } })
  await store.getState().setSyncPaused(true)
  expect([scheduler.getState(), store.getState().isBindingPaused('/vault')]).toEqual(['idle', true])
  appStore.setState({ vaultPath: null })
})

test('with a deletion open, which refuses to sign out, an expired session leads to signing in again', async () => {
  vi.stubGlobal('window', new EventTarget())
  const window = await signUp('flo@example.com')
  await window.state().checkConfirmation()
  window.port.getDestructiveActionStatus = async () => ({
    kind: 'remote_vault_delete',
    phase: 'remote_call_failed',
    localCleanupCompleted: true,
    remoteDeletionCompleted: false,
    recoveryRequired: true,
    blocksSync: true,
    sessionCleared: false,
  })
  window.port.clearSession = () => Promise.reject(new Error('Finish the pending deletion.'))
  await window.state().refreshDestructiveActionStatus()
  await expect(window.state().doLogout()).rejects.toThrow('Finish')
  expect(window.state().reauthenticationEmail).toBeNull()

  service.expireTokens()
  await expect(window.state().doLogout()).rejects.toThrow('Finish')
  expect(window.state().reauthenticationEmail).toBe('flo@example.com')
  await window.state().doLogin('flo@example.com', 'account password')
  expect(window.state()).toMatchObject({ authStatus: 'logged_in', reauthenticationEmail: null })
})
