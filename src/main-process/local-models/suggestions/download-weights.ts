import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { SuggestionDownloadProgress } from '#shared/channels/local-models.ts'
import { digestOf, saveBody } from '../../downloads/index.ts'
import { hasSize, sizeOf } from '../runtime/transfer-file.ts'
import type { SuggestionModel, SuggestionModelFiles } from './models.ts'

export type OnDownloadProgress = (progress: SuggestionDownloadProgress) => void

/** The hub sends the digest of a large file before it sends the browser to where that lies. */
async function askDigest(address: string, signal: AbortSignal): Promise<string> {
  const answer = await fetch(address, { method: 'HEAD', redirect: 'manual', signal })
  if (answer.status >= 400) throw new Error(`model download failed (${answer.status})`)
  const sha256 = answer.headers.get('x-linked-etag')?.replaceAll('"', '')
  if (!sha256 || !/^[0-9a-f]{64}$/.test(sha256)) throw new Error('model download failed (no digest)')
  return sha256
}

/** Goes on where an earlier download was cut off. */
async function downloadModelWeights(
  address: string,
  weights: string,
  { weightBytes }: SuggestionModel,
  signal: AbortSignal,
  onBytes: (received: number) => void,
): Promise<void> {
  const partial = `${weights}.partial`
  let have = await sizeOf(partial)
  if (have > weightBytes) {
    await rm(partial)
    have = 0
  }
  const answer = await fetch(address, { headers: have ? { range: `bytes=${have}-` } : {}, signal })
  if (answer.status !== 416 || have !== weightBytes) {
    if (!answer.ok || !answer.body) throw new Error(`model download failed (${answer.status})`)
    if (answer.status !== 206) have = 0
    onBytes(have)
    have = await saveBody(answer.body, partial, { from: have, mostBytes: weightBytes, signal, onBytes })
    if (have !== weightBytes) throw new Error(`model download incomplete (${have}/${weightBytes} bytes)`)
  }
  await rename(partial, weights)
}

/** Fetches and checks the model, unless it is there. Whatever was cut off stays for the next attempt. */
export async function provideWeights(
  hub: string,
  model: SuggestionModel,
  files: SuggestionModelFiles,
  signal: AbortSignal,
  onProgress: OnDownloadProgress,
): Promise<void> {
  const { tier, id, revision, weightFile, weightBytes } = model
  const address = `${hub}/${id}/resolve/${revision}/${weightFile}`
  const weights = files.weightsOf(model)
  const report = (file: string, received: number) => {
    const percent = Math.min(100, Math.round((received / weightBytes) * 100))
    onProgress({ tier, file, received, total: weightBytes, percent })
  }
  const weightSha256 = await askDigest(address, signal)
  await mkdir(dirname(weights), { recursive: true })
  if (!(await hasSize(weights, weightBytes)))
    await downloadModelWeights(address, weights, model, signal, (received) => report(weightFile, received))

  report('Verifying model integrity', weightBytes)
  if ((await digestOf(weights, signal)) !== weightSha256) {
    await rm(weights)
    throw new Error('model integrity check failed')
  }
  await files.markVerified(model, weightSha256)
}
