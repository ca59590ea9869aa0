import { randomBytes, randomUUID } from 'node:crypto'
import { z } from 'zod'
import { base64, digest, sha256 } from './messages.ts'
import { check, Refusal } from './refusal.ts'
import type { Storage } from './storage.ts'

interface Account {
  id: string
  email: string
  confirmed: number
  accountSalt: string
  accountKey: string
  encryptionSalt: string | null
  encryptionKey: string | null
  wrappedVaultKey: string | null
  storageLimit: number | null
}

export interface Mail {
  recipient: string
  subject: string
  link: string
}

const email = z.email().max(254).toLowerCase()
const accountKeys = { accountSaltB64: base64(16), accountAuthKeyB64: base64(32) }
const onlyEmail = z.strictObject({ email })

const wrongKey = () => new Refusal(401, 'auth', 'Invalid credentials.')

export function accountService(storage: Storage) {
  const byId = (id: string) => storage.row<Account>('SELECT * FROM accounts WHERE id = ?', id)!
  const byEmail = (address: string) => storage.row<Account>('SELECT * FROM accounts WHERE email = ?', address)

  const newToken = (kind: 'session' | 'confirmation' | 'reset', account: string) => {
    const token = randomBytes(32).toString('hex')
    storage.run('INSERT INTO tokens VALUES (?, ?, ?)', token, kind, account)
    return token
  }
  const accountOf = (kind: string, token: string) =>
    storage.row<{ account: string }>('SELECT account FROM tokens WHERE token = ? AND kind = ?', token, kind)?.account
  const send = (recipient: string, subject: string, link: string) =>
    storage.run('INSERT INTO mails (recipient, subject, link) VALUES (?, ?, ?)', recipient, subject, link)
  const sendConfirmation = ({ id, email: address }: Pick<Account, 'id' | 'email'>) =>
    send(address, 'Confirm your address', `yorv://confirm?session=${newToken('confirmation', id)}`)

  return {
    signup(body: unknown) {
      const keys = check(z.strictObject({ email, ...accountKeys }), body)
      if (byEmail(keys.email)) throw new Refusal(409, 'conflict', 'This address is already registered.')
      const account = { id: randomUUID(), email: keys.email }
      storage.run(
        'INSERT INTO accounts (id, email, accountSalt, accountKey) VALUES (?, ?, ?, ?)',
        account.id,
        account.email,
        keys.accountSaltB64,
        keys.accountAuthKeyB64,
      )
      sendConfirmation(account)
      return { status: 'confirmation_sent' }
    },

    /** These two don't tell whether an address has an account. */
    resendConfirmation(body: unknown) {
      const account = byEmail(check(onlyEmail, body).email)
      if (account && !account.confirmed) sendConfirmation(account)
      return {}
    },
    requestPasswordReset(body: unknown) {
      const account = byEmail(check(onlyEmail, body).email)
      if (account) {
        send(account.email, 'Reset your password', `yorv://reset-password?token=${newToken('reset', account.id)}`)
      }
      return {}
    },

    salt(body: unknown) {
      const { email: address } = check(onlyEmail, body)
      const account = byEmail(address)
      if (!account) return { accountSaltB64: Buffer.from(sha256(address), 'hex').subarray(0, 16).toString('base64') }
      return { accountSaltB64: account.accountSalt, encryptionSaltB64: account.encryptionSalt ?? undefined }
    },

    login(body: unknown) {
      const keys = check(z.strictObject({ email, authKeyB64: base64(32) }), body)
      const account = byEmail(keys.email)
      if (account?.accountKey !== keys.authKeyB64) throw wrongKey()
      if (!account.confirmed) throw new Refusal(403, 'auth', 'This address is not confirmed yet.')
      return {
        userId: account.id,
        sessionToken: newToken('session', account.id),
        wrappedVaultKeyB64: account.wrappedVaultKey ?? undefined,
        encryptionSaltB64: account.encryptionSalt ?? undefined,
      }
    },

    changeAccountPassword(account: string, body: unknown) {
      const keys = check(z.strictObject(accountKeys), body)
      const change = 'UPDATE accounts SET accountSalt = ?, accountKey = ? WHERE id = ?'
      storage.run(change, keys.accountSaltB64, keys.accountAuthKeyB64, account)
      return {}
    },

    /** Replaces any earlier key without a question: guarding it is up to the client. */
    changeEncryptionPassword(account: string, body: unknown) {
      const fields = { encryptionSaltB64: base64(16), encryptionAuthKeyB64: base64(32), wrappedVaultKeyB64: base64(60) }
      const keys = check(z.strictObject(fields), body)
      storage.run(
        'UPDATE accounts SET encryptionSalt = ?, encryptionKey = ?, wrappedVaultKey = ? WHERE id = ?',
        keys.encryptionSaltB64,
        keys.encryptionAuthKeyB64,
        keys.wrappedVaultKeyB64,
        account,
      )
      return {}
    },

    verifyEncryption(account: string, body: unknown) {
      const { encryptionAuthKeyB64 } = check(z.strictObject({ encryptionAuthKeyB64: base64(32) }), body)
      if (byId(account).encryptionKey !== encryptionAuthKeyB64) throw wrongKey()
      return {}
    },

    resetPassword(body: unknown) {
      const { token, ...keys } = check(z.strictObject({ token: digest, ...accountKeys }), body)
      const account = accountOf('reset', token)
      if (!account) throw new Refusal(400, 'invalid_token', 'This link was used before or has expired.')
      storage.run('DELETE FROM tokens WHERE token = ?', token)
      return this.changeAccountPassword(account, keys)
    },

    /** Returns the id of the account that is signed in. */
    authenticate(header = '') {
      const account = accountOf('session', /^Bearer ([0-9a-f]{64})$/.exec(header)?.[1] ?? '')
      if (!account) throw new Refusal(401, 'auth', 'Sign in again.')
      return account
    },

    storageLimit: (account: string) => byId(account).storageLimit,

    describe: (account: string, storageBytesUsed: number) => {
      const { id, email: address, storageLimit } = byId(account)
      return { userId: id, email: address, plan: 'standard', storageBytesUsed, storageLimit }
    },

    delete: (account: string) => storage.run('DELETE FROM accounts WHERE id = ?', account),

    mails: () => storage.rows<Mail>('SELECT recipient, subject, link FROM mails ORDER BY id'),
    /** What a click on the mailed link does: the address is confirmed, and the link's token becomes a session. */
    confirm(link: string) {
      const token = new URL(link).searchParams.get('session') ?? ''
      const account = accountOf('confirmation', token)
      if (!account) throw new Error('No such link was mailed, or it was used before.')
      storage.run('UPDATE accounts SET confirmed = 1 WHERE id = ?', account)
      storage.run(`UPDATE tokens SET kind = 'session' WHERE token = ?`, token)
    },
    /** This includes the tokens of links in mails. */
    expireTokens: () => storage.run('DELETE FROM tokens'),
    limitStorage(address: string, bytes: number | null) {
      if (!storage.run('UPDATE accounts SET storageLimit = ? WHERE email = ?', bytes, address)) {
        throw new Error(`No account ${address}.`)
      }
    },
  }
}

export type AccountService = ReturnType<typeof accountService>
