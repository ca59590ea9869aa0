import { argon2id } from 'hash-wasm'
import type { CryptoPrimitives } from './crypto.ts'

/** Takes a quarter of a second of the thread that calls it. Not part of the index: few need the library. */
export const deriveArgon2: CryptoPrimitives['argon2id'] = (password, salt, { t, m, p, length }) =>
  argon2id({ password, salt, iterations: t, memorySize: m, parallelism: p, hashLength: length, outputType: 'binary' })
