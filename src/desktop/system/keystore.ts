import { fork } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { processFile } from '../process-file.ts'
import type { SystemKeystore } from '../types.ts'
import { seal, unseal } from './sealing.ts'

export interface KeystoreOptions {
  fetchKey?(): Promise<Uint8Array>
  /** For how long `ready` waits, and `unlock` unless it may take longer. */
  patience?: number
  log(line: string): void
}

/** Asks for the key in the background: nothing waits for the keyring but those who ask `ready`. */
export function createKeystore({ fetchKey = askKeyring, patience = 60_000, log }: KeystoreOptions): SystemKeystore {
  let key: Uint8Array | null = null
  let asking: Promise<void> | null = null
  const ask = () => {
    asking ??= fetchKey()
      .then(
        (found) => {
          key = found
        },
        (error: Error) => log(`[Desktop] No keyring, secrets can't be stored: ${error.message}`),
      )
      .finally(() => {
        asking = null
      })
    return asking
  }
  const inTime = (answer: Promise<void>) => Promise.race([answer, sleep(patience, undefined, { ref: false })])
  const needKey = () => {
    if (!key) throw new Error('The keyring of the system is not available')
    return key
  }
  return {
    ready: inTime(ask()),
    async unlock({ isPatient = false } = {}) {
      if (!key) await (isPatient ? ask() : inTime(ask()))
      return key !== null
    },
    available: () => key !== null,
    seal: (text) => seal(needKey(), text),
    unseal: (sealed) => unseal(needKey(), sealed),
  }
}

/** In a process of its own: the library blocks while it connects, just when the first window opens. */
function askKeyring(): Promise<Uint8Array> {
  return new Promise((resolve, reject) => {
    const child = fork(processFile('keyring'), [], { execArgv: [] })
    child.unref()
    child.channel?.unref()
    child.on('message', (answer: { key: number[] } | { error: string }) => {
      if ('key' in answer) resolve(Uint8Array.from(answer.key))
      else reject(new Error(answer.error))
    })
    child.on('error', reject)
    child.on('exit', (code) => reject(new Error(`its helper ended with code ${code}`)))
  })
}
