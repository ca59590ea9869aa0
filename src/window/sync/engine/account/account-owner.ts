import { createSerialQueue } from '#shared/serial-queue.ts'
import { ACCOUNT_GATE_JOURNAL_ID, FoundationAccountError, mapStorageError } from '#shared/sync/binding/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { unlockVaultKey } from '../../account/account-keys.ts'
import type { FoundationPlatform, JournalConnection } from '../platform/index.ts'
import type { SyncCredential } from '../protocol/index.ts'
import { AccountGate } from './account-gate.ts'
import {
  decodeSecureAccountRecord,
  encodeSecureAccountRecord,
  isVaultKey,
  validateLogin,
  type AccountLogin,
  type SecureAccountRecord,
} from './account-login.ts'

type AccountState =
  | 'signed_out'
  | 'transitioning'
  | 'locked'
  | 'unlocked'
  /** Signed in to an account without a vault password. */
  | 'needs_encryption'
  | 'error'
  | 'closed'

export interface AccountView {
  state: AccountState
  /** Grows with every change of the account. */
  generation: number
  account: { accountId: string; serverOrigin: string; email: string } | null
  error: string | null
}

/** The unlocked account, for which work may be done. */
export interface AccountContext {
  accountId: string
  serverOrigin: string
  generation: number
}

export interface AccountOwnerOptions extends Pick<FoundationPlatform, 'openDatabase' | 'storage' | 'newId'> {
  /** Stops all work for the account. Resolves when nothing of it is left. */
  revoke(): Promise<void>
  unlock?: typeof unlockVaultKey
}

/** A change of the account that has begun. A newer one replaces it. */
interface Transition {
  epoch: number
  /** Resolves when the stored account is blocked and no work is left; with the new generation. */
  revision: Promise<number>
}

const refuse = (code: string): never => {
  throw new FoundationAccountError(code)
}

const hasCode = (error: unknown, code: string) => error instanceof FoundationAccountError && error.code === code

/**
 * Holds the account that the engine works for. Every change blocks the gate first, then writes the sealed record, and
 * opens the gate for that very record last: whatever is interrupted between is never trusted again.
 */
export class AccountOwner {
  readonly #options: AccountOwnerOptions
  readonly #connection: JournalConnection
  readonly #gate: AccountGate
  #view: AccountView = { state: 'signed_out', generation: 0, account: null, error: null }
  #record: SecureAccountRecord | null = null
  #epoch = 0
  #signIn: AbortController | null = null
  /** What writes to the gate or the sealed record, one after the other. */
  readonly #inTurn = createSerialQueue()
  #closing: Promise<void> | null = null

  private constructor(options: AccountOwnerOptions, connection: JournalConnection, gate: AccountGate) {
    this.#options = options
    this.#connection = connection
    this.#gate = gate
  }

  static async open(options: AccountOwnerOptions): Promise<AccountOwner> {
    const connection = await options.openDatabase(ACCOUNT_GATE_JOURNAL_ID)
    try {
      const owner = new AccountOwner(options, connection, await AccountGate.open(connection.db))
      await owner.#restore()
      return owner
    } catch (error) {
      await connection.close()
      throw error
    }
  }

  snapshot(): AccountView {
    return { ...this.#view, account: this.#view.account && { ...this.#view.account } }
  }

  context(): AccountContext | null {
    if (this.#view.state !== 'unlocked' || !this.#record) return null
    const { accountId, serverOrigin } = this.#record
    return { accountId, serverOrigin, generation: this.#view.generation }
  }

  /** Null once the account has changed. */
  credential(generation: number): SyncCredential | null {
    if (!this.#record || generation !== this.#view.generation) return null
    const { accountId, serverOrigin, token } = this.#record
    return { accountId, serverOrigin, token }
  }

  /** A copy, which the caller must wipe. */
  vaultKey(generation: number): Uint8Array {
    const key = generation === this.#view.generation ? this.#record?.vaultKey : null
    return key?.slice() ?? refuse('account-not-unlocked')
  }

  /** The account ends locked. */
  signIn(authenticate: (signal: AbortSignal) => Promise<AccountLogin>): Promise<void> {
    return this.#change(async (transition) => {
      const signIn = new AbortController()
      this.#signIn = signIn
      const revision = await transition.revision
      this.#check(transition)
      const login = validateLogin(await authenticate(signIn.signal))
      this.#check(transition)
      await this.#persist(transition, revision, { ...login, vaultKey: null })
    })
  }

  /** Takes over an account that was signed in and unlocked elsewhere. */
  async adoptAuthenticatedSession(given: AccountLogin, key: Uint8Array): Promise<void> {
    const login = validateLogin(given)
    if (!isVaultKey(key) || !login.wrappedVaultKey) refuse('invalid-key-envelope')
    const vaultKey = key.slice()
    try {
      await this.#change(async (transition) => {
        await this.#persist(transition, await transition.revision, { ...login, vaultKey })
      })
    } finally {
      vaultKey.fill(0)
    }
  }

  async unlock(password: string): Promise<void> {
    const login = this.#record && validateLogin(this.#record)
    const { wrappedVaultKey, encryptionSalt } = login ?? {}
    if (this.#view.state !== 'locked' || !wrappedVaultKey || !encryptionSalt) return refuse('account-not-locked')
    await this.#change(async (transition) => {
      const revision = await transition.revision
      const { unlock = unlockVaultKey } = this.#options
      let keys: Awaited<ReturnType<typeof unlock>>
      try {
        keys = await unlock(password, encryptionSalt, wrappedVaultKey)
      } catch {
        this.#check(transition)
        await this.#persist(transition, revision, { ...login!, vaultKey: null })
        this.#check(transition)
        this.#view.error = 'unlock-failed'
        return refuse('unlock-failed')
      }
      try {
        await this.#persist(transition, revision, { ...login!, vaultKey: keys.vaultKey })
      } finally {
        keys.masterKey.fill(0)
        keys.vaultKey.fill(0)
      }
    })
  }

  async lock(): Promise<void> {
    const isSignedIn = this.#view.state === 'unlocked' || this.#view.state === 'locked'
    if (!isSignedIn || !this.#record) return refuse('account-unavailable')
    const login = validateLogin(this.#record)
    await this.#change(async (transition) => {
      await this.#persist(transition, await transition.revision, { ...login, vaultKey: null })
    })
  }

  signOut(): Promise<void> {
    return this.#change(async (transition) => {
      const revision = await transition.revision
      const { storage } = this.#options
      await this.#inTurn(async () => {
        this.#check(transition)
        await storage.remove()
        this.#check(transition)
        if ((await storage.read()) !== null) refuse('secure-storage-removal-unverified')
        this.#check(transition)
        await this.#gate.clear(revision)
        this.#check(transition)
        this.#view = { state: 'signed_out', generation: revision, account: null, error: null }
      })
    })
  }

  /** The account stays stored, and is restored when it is opened again. */
  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close(): Promise<void> {
    this.#signIn?.abort()
    this.#epoch += 1
    this.#forget()
    this.#view = { ...this.#view, state: 'closed', account: null }
    const [revocation] = await Promise.allSettled([this.#revoke(), this.#inTurn(() => {})])
    await this.#connection.close()
    if (revocation.status === 'rejected') refuse('work-revocation-failed')
  }

  async #restore(): Promise<void> {
    const epoch = this.#epoch
    try {
      const gate = await this.#gate.read()
      this.#view.generation = gate.revision
      if (gate.state === 'empty') return
      if (gate.state === 'blocked') refuse('account-recovery-required')
      const text = await this.#options.storage.read()
      if (text === null || sha256Hex(text) !== gate.recordDigest) return refuse('secure-record-unavailable')
      const record = decodeSecureAccountRecord(text)
      if (record.recordId !== gate.recordId) refuse('secure-record-mismatch')
      this.#publish(record, gate.revision)
    } catch (error) {
      this.#fail(epoch, error)
    }
  }

  /** Runs a change from its beginning on, and shows how it failed unless a newer one has begun. */
  async #change(work: (transition: Transition) => Promise<void>): Promise<void> {
    const transition = this.#begin()
    // Not awaited when the change fails before.
    transition.revision.catch(() => {})
    try {
      await work(transition)
    } catch (error) {
      if (hasCode(error, 'unlock-failed')) throw error
      throw this.#fail(transition.epoch, error)
    }
  }

  #begin(): Transition {
    if (this.#closing) refuse('account-owner-closed')
    this.#signIn?.abort()
    this.#signIn = null
    this.#epoch += 1
    const epoch = this.#epoch
    this.#forget()
    this.#view = { state: 'transitioning', generation: this.#view.generation, account: null, error: null }
    const revoked = this.#revoke()
    revoked.catch(() => {})
    const revision = this.#inTurn(async () => {
      this.#check({ epoch })
      const blocked = await this.#gate.block()
      this.#check({ epoch })
      this.#view.generation = blocked
      await revoked.catch(() => refuse('work-revocation-failed'))
      this.#check({ epoch })
      return blocked
    })
    return { epoch, revision }
  }

  async #persist(
    transition: Transition,
    revision: number,
    content: Omit<SecureAccountRecord, 'recordId'>,
  ): Promise<void> {
    const { storage, newId } = this.#options
    const text = encodeSecureAccountRecord({ ...content, recordId: newId() })
    const record = decodeSecureAccountRecord(text)
    await this.#inTurn(async () => {
      this.#check(transition)
      await storage.write(text)
      this.#check(transition)
      if ((await storage.read()) !== text) refuse('secure-storage-write-unverified')
      this.#check(transition)
      await this.#gate.activate(revision, record.recordId, sha256Hex(text))
      this.#check(transition)
      this.#publish(record, revision)
    }).catch((error) => {
      record.vaultKey?.fill(0)
      throw error
    })
  }

  #publish(record: SecureAccountRecord, generation: number): void {
    this.#forget()
    this.#record = record
    const { accountId, serverOrigin, email, vaultKey, wrappedVaultKey } = record
    const state = vaultKey ? 'unlocked' : wrappedVaultKey ? 'locked' : 'needs_encryption'
    this.#view = { state, generation, account: { accountId, serverOrigin, email }, error: null }
  }

  #forget(): void {
    this.#record?.vaultKey?.fill(0)
    this.#record = null
  }

  #fail(epoch: number, error: unknown): FoundationAccountError {
    const failure =
      error instanceof FoundationAccountError
        ? error
        : new FoundationAccountError(mapStorageError(error) ?? 'account-operation-failed')
    if (!this.#closing && epoch === this.#epoch) {
      this.#forget()
      this.#view = { state: 'error', generation: this.#view.generation, account: null, error: failure.code }
    }
    return failure
  }

  #check({ epoch }: Pick<Transition, 'epoch'>): void {
    if (this.#closing || epoch !== this.#epoch) refuse('account-transition-replaced')
  }

  /** This function is async, so that a failure at the beginning also becomes a rejection. */
  async #revoke(): Promise<void> {
    await this.#options.revoke()
  }
}
