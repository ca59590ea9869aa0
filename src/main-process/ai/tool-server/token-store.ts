import { randomBytes, timingSafeEqual } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Keystore } from '#desktop'

const TOKEN = /^[\w-]{40,}$/

export type McpTokenStore = ReturnType<typeof createMcpTokenStore>

/** Keeps the token by which AI programs get in, sealed. All at once, so that two callers never make two tokens. */
export function createMcpTokenStore(file: string, keystore: Keystore) {
  function assertAvailable(): void {
    if (!keystore.available())
      throw new Error('The OS keychain is unavailable, so Yorv cannot protect an MCP access token.')
  }

  function regenerate(): string {
    assertAvailable()
    const token = randomBytes(32).toString('base64url')
    const temporary = `${file}.${process.pid}.tmp`
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(temporary, keystore.seal(token), { mode: 0o600, flush: true })
    renameSync(temporary, file)
    return token
  }

  return {
    isAvailable: () => keystore.available(),
    regenerate,
    getOrCreate(): string {
      assertAvailable()
      try {
        const token = keystore.unseal(readFileSync(file))
        if (TOKEN.test(token)) return token
      } catch {
        // There is no token yet, or the key that encrypted it is gone.
      }
      return regenerate()
    },
  }
}

export function hasValidBearerToken(header: string | undefined, token: string): boolean {
  const presented = Buffer.from(/^Bearer\s+(\S.*)$/i.exec(header ?? '')?.[1] ?? '')
  const wanted = Buffer.from(token)
  return presented.length === wanted.length && timingSafeEqual(presented, wanted)
}
