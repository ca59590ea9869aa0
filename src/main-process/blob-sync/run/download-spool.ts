import { randomBytes } from 'node:crypto'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { syncCrypto } from '../../crypto/index.ts'
import type { RemoteContent } from './types.ts'

export type DownloadSpool = ReturnType<typeof createDownloadSpool>

/**
 * Keeps what a run has downloaded out of memory until it is written. The files are sealed with a key that only this
 * run knows, so that a crash leaves nothing readable.
 */
export function createDownloadSpool(folder: string) {
  const key = randomBytes(32)
  let prepared: Promise<unknown> | undefined
  let count = 0

  const clear = () => rm(folder, { recursive: true, force: true })

  return {
    async put(content: Uint8Array, hash: string): Promise<RemoteContent> {
      // Whatever lies there was left by a run that crashed.
      await (prepared ??= clear().then(() => mkdir(folder, { recursive: true, mode: 0o700 })))
      const file = join(folder, String(count++))
      await writeFile(file, syncCrypto.sealEnvelope(key, content), { mode: 0o600 })
      return { hash, size: content.length, read: async () => syncCrypto.openEnvelope(key, await readFile(file)) }
    },
    clear,
  }
}
