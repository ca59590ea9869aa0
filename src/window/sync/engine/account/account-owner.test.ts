import { mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startFoundationHost } from '#tests/sync-engine/foundation-bridge.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { BindingRegistryOwner } from '../registry/index.ts'
import { createFoundationPlatform } from '../platform/index.ts'
import type { AccountLogin } from './account-login.ts'
import { AccountOwner } from './account-owner.ts'

const platform = createFoundationPlatform()
let program: ReturnType<typeof startFoundationHost>
let revoked: number

beforeEach(() => {
  program = startFoundationHost(tempFolder())
  vi.stubGlobal('window', { appBridge: program.load() })
  revoked = 0
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await program.host.stop['sync journals']()
})

const vaultKey = () => new Uint8Array(32).fill(1)
const login: AccountLogin = {
  serverOrigin: 'https://sync.example',
  accountId: 'account',
  email: 'me@example.com',
  token: '0'.repeat(64),
  wrappedVaultKey: new Uint8Array(60),
  encryptionSalt: new Uint8Array(16),
}

const open = (more: Partial<Parameters<typeof AccountOwner.open>[0]> = {}) =>
  AccountOwner.open({
    ...platform,
    revoke: async () => void (revoked += 1),
    unlock: async (password) => {
      if (password !== 'right') throw new Error('aes/gcm: invalid ghash tag')
      return { masterKey: new Uint8Array(32), vaultKey: vaultKey() }
    },
    ...more,
  })

test('an adopted account is unlocked after a restart, and gone after signing out', async () => {
  const first = await open()
  expect(first.snapshot()).toEqual({ state: 'signed_out', generation: 0, account: null, error: null })
  await first.adoptAuthenticatedSession(login, vaultKey())
  expect(first.context()).toEqual({ accountId: 'account', serverOrigin: login.serverOrigin, generation: 1 })
  await first.close()
  expect(first.snapshot().state).toBe('closed')

  const second = await open()
  expect([second.context()?.generation, second.vaultKey(1)]).toEqual([1, vaultKey()])
  expect(second.credential(1)).toEqual({ accountId: 'account', serverOrigin: login.serverOrigin, token: login.token })
  await second.signOut()
  expect([second.credential(1), second.context(), await platform.storage.read()]).toEqual([null, null, null])
  await second.close()
  const third = await open()
  expect(third.snapshot()).toEqual({ state: 'signed_out', generation: 2, account: null, error: null })
})

test('a locked account opens with its password', async () => {
  const owner = await open()
  await owner.signIn(async () => login)
  expect(owner.snapshot().state).toBe('locked')
  expect(() => owner.vaultKey(1)).toThrow('account-not-unlocked')
  await expect(owner.unlock('wrong')).rejects.toThrow('unlock-failed')
  expect(owner.snapshot()).toMatchObject({ state: 'locked', generation: 2, error: 'unlock-failed' })
  await owner.unlock('right')
  expect(owner.vaultKey(3)).toEqual(vaultKey())
  await owner.lock()
  expect(owner.snapshot().state).toBe('locked')
})

test('an account that was only half changed, or changed by others, is not trusted', async () => {
  const { storage } = platform
  const first = await open({ storage: { ...storage, write: () => Promise.reject(new Error('ENOSPC')) } })
  await expect(first.adoptAuthenticatedSession(login, vaultKey())).rejects.toThrow('local_storage_full')
  expect(first.snapshot()).toMatchObject({ state: 'error', error: 'local_storage_full' })
  await first.close()

  const second = await open()
  expect(second.snapshot()).toMatchObject({ state: 'error', error: 'account-recovery-required' })
  await second.adoptAuthenticatedSession(login, vaultKey())
  const text = await storage.read()
  await second.close()
  await storage.write(text!.replace('me@', 'us@'))
  const third = await open()
  expect(third.snapshot()).toMatchObject({ state: 'error', error: 'secure-record-unavailable' })
  await third.signOut()
  expect(third.snapshot().state).toBe('signed_out')
})

test('without a keyring no account is kept', async () => {
  program.desktop.has.keystore = false
  const owner = await open()
  await expect(owner.adoptAuthenticatedSession(login, vaultKey())).rejects.toThrow('secure_storage_unavailable')
  expect(owner.context()).toBeNull()
})

test('only the newest change of the account counts', async () => {
  const owner = await open()
  let cancelled = false
  const first = owner.signIn(
    (signal) =>
      new Promise((_, reject) => {
        signal.addEventListener('abort', () => {
          cancelled = true
          reject(new Error('aborted'))
        })
      }),
  )
  first.catch(() => {})
  await vi.waitFor(() => expect(owner.snapshot().generation).toBe(1))
  const second = owner.signIn(async () => ({ ...login, accountId: 'second' }))
  await expect(first).rejects.toThrow()
  await second
  expect([cancelled, owner.snapshot().account?.accountId, revoked]).toEqual([true, 'second', 2])
})

test('work on a binding ends with the account and with its folder', async () => {
  const vault = tempFolder()
  const owner = await open()
  await owner.adoptAuthenticatedSession(login, vaultKey())
  const registry = await BindingRegistryOwner.open({ ...platform, account: () => owner.context() }, platform.limits)
  const binding = {
    bindingId: platform.newId(),
    accountId: 'account',
    serverOrigin: login.serverOrigin,
    rootId: platform.newId(),
    scope: { vaultId: platform.newId(), epoch: 1 },
  }
  const root = await platform.inspectRoot(vault)
  await expect(registry.prepare(binding, vault, { ...root, identity: 'other' })).rejects.toThrow('root-changed')
  await registry.catalogue.allocate(binding, root)
  await expect(registry.openJournal(binding.bindingId)).rejects.toThrow('binding-not-ready')
  expect((await registry.recover(binding.bindingId, vault)).state).toBe('ready')
  expect((await registry.prepare(binding, vault)).state).toBe('ready')

  const handle = await registry.openJournal(binding.bindingId)
  await handle.assertCurrent()
  expect((await handle.journal.status()).mode).toBe('paused')
  await expect(registry.retire(binding.bindingId)).rejects.toThrow('binding-in-use')

  await owner.adoptAuthenticatedSession({ ...login, accountId: 'other' }, vaultKey())
  await expect(handle.assertCurrent()).rejects.toThrow('account-changed')
  await expect(handle.assertCurrent()).rejects.toThrow('lease-closed')
  await expect(registry.openJournal(binding.bindingId)).rejects.toThrow('account-changed')
  // The account is lost, but the folder is not.
  await registry.retire(binding.bindingId)
  expect(await registry.catalogue.list()).toEqual([])
  await registry.close()
  await expect(registry.recover(binding.bindingId, vault)).rejects.toThrow('owner-closed')
})

test('a folder that was moved can be connected again, and another one only when the first has gone', async () => {
  const vault = tempFolder()
  const owner = await open()
  await owner.adoptAuthenticatedSession(login, vaultKey())
  const registry = await BindingRegistryOwner.open({ ...platform, account: () => owner.context() }, platform.limits)
  const scope = { vaultId: platform.newId(), epoch: 1 }
  const connect = (name: string) => {
    mkdirSync(join(vault, name), { recursive: true })
    const binding = { accountId: 'account', serverOrigin: login.serverOrigin, scope }
    return registry.prepare({ ...binding, bindingId: platform.newId(), rootId: platform.newId() }, join(vault, name))
  }
  await connect('Notes')
  await expect(connect('Copy')).rejects.toThrow('vault-already-bound')
  await expect(connect('Notes/Below')).rejects.toThrow('root-overlap')
  renameSync(join(vault, 'Notes'), join(vault, 'Moved'))
  const { binding } = await connect('Moved')
  rmSync(join(vault, 'Moved'), { recursive: true })
  await connect('Copy')
  const bound = (await registry.catalogue.list()).map(({ root }) => root.canonicalPath)
  expect(bound).toEqual([join(vault, 'Copy')])
  await expect(registry.recover(binding.bindingId, vault)).rejects.toThrow('binding-not-found')
})
