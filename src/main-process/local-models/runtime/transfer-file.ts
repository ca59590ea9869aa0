import { lstat, rm } from 'node:fs/promises'
import { digestOf, saveBody } from '../../downloads/index.ts'
import type { RuntimeFile } from './manifest.ts'

export const sizeOf = async (path: string): Promise<number> => (await lstat(path).catch(() => null))?.size ?? 0

export async function hasSize(path: string, bytes: number): Promise<boolean> {
  const status = await lstat(path).catch(() => null)
  return status !== null && status.isFile() && status.size === bytes
}

export async function isVerifiedFile(
  path: string,
  bytes: number,
  sha256: string,
  signal?: AbortSignal,
): Promise<boolean> {
  if (!(await hasSize(path, bytes))) return false
  try {
    return (await digestOf(path, signal)) === sha256
  } catch {
    signal?.throwIfAborted()
    return false
  }
}

/** Fetches the compressed file, going on where an earlier download was cut off. */
export async function transferFile(
  address: string,
  { downloadBytes, downloadSha256 }: RuntimeFile,
  target: string,
  signal: AbortSignal,
  onBytes: (size: number) => void,
): Promise<void> {
  const isComplete = () => isVerifiedFile(target, downloadBytes, downloadSha256, signal)
  if (await isComplete()) return
  let from = await sizeOf(target)
  if (from >= downloadBytes) {
    await rm(target)
    from = 0
  }
  const answer = await fetch(address, {
    headers: from ? { range: `bytes=${from}-` } : {},
    redirect: 'error',
    signal,
  })
  const { status, body } = answer
  if (!answer.ok || !body) throw new Error('Hardware support download failed')
  const refuse = async (reason: string) => {
    await body.cancel()
    throw new Error(reason)
  }
  if (status === 206) {
    const range = `bytes ${from}-${downloadBytes - 1}/${downloadBytes}`
    if (answer.headers.get('content-range') !== range) await refuse('Invalid runtime download range')
  } else if (status === 200) from = 0
  else await refuse('Invalid runtime download response')

  await saveBody(body, target, {
    from,
    mostBytes: downloadBytes,
    signal,
    onBytes,
  })
  if (await isComplete()) return
  if ((await sizeOf(target)) === downloadBytes) await rm(target)
  throw new Error('Runtime download integrity check failed')
}
