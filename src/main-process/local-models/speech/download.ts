import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import type { WhisperTier } from '#shared/channels/local-models.ts'
import type { IpcResult } from '#shared/result.ts'
import { describeFailure, digestOf, saveBody } from '../../downloads/index.ts'
import { WHISPER_MODELS, whisperModelPath, whisperModelsDir } from './models.ts'

type OnProgress = (received: number, total: number) => void

interface Given {
  dataFolder: string
  /** Folders that hold the models' files; the next one is tried when one fails. */
  sources: string[]
  models?: typeof WHISPER_MODELS
}

/** Fetches speech models, each once at a time. */
export function createWhisperDownloads({ dataFolder, sources, models = WHISPER_MODELS }: Given) {
  const running = new Set<WhisperTier>()

  async function fetchFrom(source: string, tier: WhisperTier, target: string, onProgress: OnProgress): Promise<void> {
    const { file, approxBytes, sha256 } = models[tier]
    const address = new URL(`${source}/${file}`)
    const answer = await fetch(address)
    if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status} from ${address.host}`)
    const total = Number(answer.headers.get('content-length')) || approxBytes
    const size = await saveBody(answer.body, target, {
      mostBytes: approxBytes * 1.1,
      onBytes: (received) => onProgress(received, total),
    })
    if (size < approxBytes / 2) throw new Error('download truncated')
    if ((await digestOf(target)) !== sha256) throw new Error('checksum mismatch')
  }

  async function download(tier: WhisperTier, onProgress: OnProgress): Promise<IpcResult> {
    const path = whisperModelPath(dataFolder, tier)
    const partial = `${path}.partial`
    await mkdir(whisperModelsDir(dataFolder), { recursive: true })
    let error = 'download failed'
    for (const source of sources) {
      try {
        await fetchFrom(source, tier, partial, onProgress)
        await rename(partial, path)
        return { success: true }
      } catch (failure) {
        error = describeFailure(failure)
        await rm(partial, { force: true })
      }
    }
    return { success: false, error }
  }

  return async function downloadWhisperModel(tier: WhisperTier, onProgress: OnProgress): Promise<IpcResult> {
    if (running.has(tier)) return { success: false, error: 'already downloading' }
    if (existsSync(whisperModelPath(dataFolder, tier))) return { success: true }
    running.add(tier)
    try {
      return await download(tier, onProgress)
    } catch (error) {
      return { success: false, error: describeFailure(error) }
    } finally {
      running.delete(tier)
    }
  }
}
