import { SYNC_ARGON2_PARAMS, SYNC_KEY_BYTES } from '#shared/sync/index.ts'
import { syncCrypto } from '../../crypto/index.ts'
import type { ProtectionSecret } from './types.ts'

/** The content key under one secret. The parameters are a record for readers of the file; deriving uses the fixed ones. */
export interface KeySlot {
  saltBase64: string
  wrappedKeyBase64: string
  argon2: { t: number; m: number; p: number }
}

export interface RecoveryKeySlot extends KeySlot {
  questions: string[]
}

export interface ProtectedKeyslots {
  password: KeySlot
  recovery?: RecoveryKeySlot
}

export interface RecoveryQuestion {
  question: string
  answer: string
}

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64')
const fromBase64 = (text: string) => new Uint8Array(Buffer.from(text, 'base64'))

export function zeroFill(key: Uint8Array | null | undefined) {
  key?.fill(0)
}

const joinAnswers = (answers: string[]) =>
  answers.map((answer) => answer.trim().replace(/\s+/g, ' ').toLocaleLowerCase()).join('\n')

async function createSlot(contentKey: Uint8Array, secret: string): Promise<KeySlot> {
  const salt = syncCrypto.generateSalt()
  const { masterKey, authKey } = await syncCrypto.deriveSyncKeys(secret, salt)
  try {
    return {
      saltBase64: base64(salt),
      wrappedKeyBase64: base64(syncCrypto.wrapDataKey(masterKey, contentKey)),
      argon2: { ...SYNC_ARGON2_PARAMS },
    }
  } finally {
    zeroFill(masterKey)
    zeroFill(authKey)
  }
}

export async function createProtectedKeyslots(
  contentKey: Uint8Array,
  password: string,
  recoveryQuestions: RecoveryQuestion[] = [],
): Promise<ProtectedKeyslots> {
  const kept = recoveryQuestions
    .map(({ question, answer }) => ({ question: question.trim(), answer: answer.trim() }))
    .filter(({ question, answer }) => question && answer)
  const slots: ProtectedKeyslots = { password: await createSlot(contentKey, password) }
  if (kept.length) {
    const slot = await createSlot(contentKey, joinAnswers(kept.map(({ answer }) => answer)))
    slots.recovery = { ...slot, questions: kept.map(({ question }) => question) }
  }
  return slots
}

export async function unwrapProtectedContentKey(
  slots: ProtectedKeyslots,
  { password, recoveryAnswers }: ProtectionSecret,
): Promise<Uint8Array> {
  let slot: KeySlot
  let secret: string
  if (password) {
    slot = slots.password
    secret = password
  } else if (recoveryAnswers && slots.recovery) {
    slot = slots.recovery
    secret = joinAnswers(recoveryAnswers)
  } else {
    throw new Error('Password or recovery answers are required.')
  }
  const { masterKey, authKey } = await syncCrypto.deriveSyncKeys(secret, fromBase64(slot.saltBase64))
  try {
    const key = syncCrypto.unwrapDataKey(masterKey, fromBase64(slot.wrappedKeyBase64))
    if (key.length !== SYNC_KEY_BYTES) throw new Error('Invalid protected file key')
    return key
  } finally {
    zeroFill(masterKey)
    zeroFill(authKey)
  }
}
