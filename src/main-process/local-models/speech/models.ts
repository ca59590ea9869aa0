import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { WhisperTier } from '#shared/channels/local-models.ts'

interface WhisperModel {
  file: string
  /** Stands in for a size that the server doesn't tell, and shows what was cut off. */
  approxBytes: number
  sha256: string
}

export type WhisperModels = Record<WhisperTier, WhisperModel>

/** In the order of every list. */
export const WHISPER_MODELS: WhisperModels = {
  tiny: {
    file: 'ggml-tiny-q5_1.bin',
    approxBytes: 32_152_673,
    sha256: '818710568da3ca15689e31a743197b520007872ff9576237bda97bd1b469c3d7',
  },
  base: {
    file: 'ggml-base-q5_1.bin',
    approxBytes: 60_000_000,
    sha256: '422f1ae452ade6f30a004d7e5c6a43195e4433bc370bf23fac9cc591f01a8898',
  },
  small: {
    file: 'ggml-small-q5_1.bin',
    approxBytes: 190_085_487,
    sha256: 'ae85e4a935d7a567bd102fe55afc16bb595bdb618e11b2fc7591bc08120411bb',
  },
  medium: {
    file: 'ggml-medium-q5_0.bin',
    approxBytes: 539_212_467,
    sha256: '19fea4b380c3a618ec4723c3eef2eb785ffba0d0538cf43f8f235e7b3b34220f',
  },
}

export const WHISPER_TIERS = Object.keys(WHISPER_MODELS) as WhisperTier[]

export const whisperModelsDir = (dataFolder: string) => join(dataFolder, 'whisper', 'models')

export const whisperModelPath = (dataFolder: string, tier: WhisperTier) =>
  join(whisperModelsDir(dataFolder), WHISPER_MODELS[tier].file)

export const listDownloadedTiers = (dataFolder: string) =>
  WHISPER_TIERS.filter((tier) => existsSync(whisperModelPath(dataFolder, tier)))
