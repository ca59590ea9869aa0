import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { ENGINE_LIMITS, type FoundationHttpError } from '../protocol/index.ts'
import { PatientRemote } from './patient-remote.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a long transfer goes on by itself: small contents pass it, large ones wait', async () => {
  const account = { accountId: 'ada', serverOrigin: 'https://sync.example.com' }
  const asked: string[] = []
  const remote = new PatientRemote({ ...account, scope: { vaultId: randomUUID(), epoch: 1 } }, ENGINE_LIMITS, {
    async fetch(url) {
      const size = Number(/revisions\/(\d+)/.exec(String(url))![1])
      asked.push(`${size}`)
      // Simulates a connection that transfers 25 KB in a second.
      await new Promise((resolve) => void setTimeout(resolve, size / 25))
      return new Response(new Uint8Array(size), { headers: { 'content-type': 'application/octet-stream' } })
    },
    credential: () => ({ ...account, token: 'a'.repeat(64) }),
  })
  const objectOf = (size: number) => ({
    itemId: randomUUID(),
    revision: size,
    ciphertextBytes: size,
    ciphertextSha256: sha256Hex(new Uint8Array(size)),
  })
  const [photo, scan, note] = [objectOf(5_000_000), objectOf(2_000_000), objectOf(40_000)]
  const download = async (object: typeof note) => {
    const outcome = remote.download(object).then(
      (bytes) => bytes.length,
      ({ code, itemId }: FoundationHttpError) => itemId === object.itemId && code,
    )
    await vi.advanceTimersByTimeAsync(10_000)
    return outcome
  }

  expect(await download(photo)).toBe('transfer_underway')
  const { underway } = remote
  expect([await download(scan), await download(photo), await download(note)]).toEqual([
    'transfer_underway',
    'transfer_underway',
    40_000,
  ])
  await vi.advanceTimersByTimeAsync(200_000)
  await underway
  expect([remote.underway, await download(photo)]).toEqual([null, 5_000_000])
  expect(asked).toEqual(['5000000', '40000'])
})
