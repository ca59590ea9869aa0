import { readFileSync, statSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SuggestionTier } from '#shared/channels/local-models.ts'
import { SUGGESTION_MODELS } from '#shared/suggestion-models.ts'

export interface SuggestionModel {
  tier: SuggestionTier
  label: string
  description: string
  telemetryId: string
  /** The repository at the hub. */
  id: string
  revision: string
  weightFile: string
  weightBytes: number
}

const publisher = 'mradermacher'

/** The hashes are those that the download server publishes. */
export const LOCAL_SUGGESTION_TIERS: SuggestionModel[] = [
  {
    tier: 'mini',
    ...SUGGESTION_MODELS.mini,
    description: 'Fastest suggestions',
    id: `${publisher}/Qwen3.5-0.8B-Base-i1-GGUF`,
    revision: 'main',
    weightFile: 'Qwen3.5-0.8B-Base.i1-Q6_K.gguf',
    weightBytes: SUGGESTION_MODELS.mini.sizeBytes,
  },
  {
    tier: 'standard',
    ...SUGGESTION_MODELS.standard,
    description: 'Better-quality suggestions',
    id: `${publisher}/Qwen3.5-2B-Base-i1-GGUF`,
    revision: 'main',
    weightFile: 'Qwen3.5-2B-Base.i1-Q4_K_M.gguf',
    weightBytes: SUGGESTION_MODELS.standard.sizeBytes,
  },
]

const readJson = (path: string): Record<string, unknown> | null => {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as Record<string, unknown> | null
  } catch {
    return null
  }
}

async function writeJson(path: string, value: object): Promise<void> {
  const temporary = `${path}.${process.pid}.${Date.now()}.tmp`
  try {
    await writeFile(temporary, JSON.stringify(value, null, 2))
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

export type SuggestionModelFiles = ReturnType<typeof createSuggestionModelFiles>

/** Which models lie on this computer, and which of them is in use. */
export function createSuggestionModelFiles(folder: string, models = LOCAL_SUGGESTION_TIERS) {
  const selection = join(folder, 'selected.json')
  const modelOf = (tier: SuggestionTier) => models.find((model) => model.tier === tier)!
  const weightsOf = ({ id, revision, weightFile }: SuggestionModel) => join(folder, id, revision, weightFile)

  function isInstalled(tier: SuggestionTier): boolean {
    const model = modelOf(tier)
    const weights = weightsOf(model)
    if (statSync(weights, { throwIfNoEntry: false })?.size !== model.weightBytes) return false
    const verified =
      readJson(join(dirname(weights), 'verified.json')) ??
      // Earlier versions had only one model, and stored its state in this file.
      (tier === 'mini' ? readJson(join(folder, 'installed.json')) : null)
    return verified?.modelId === model.id && verified.revision === model.revision
  }

  return {
    folder,
    models,
    modelOf,
    weightsOf,
    isInstalled,
    readSelectedTier(): SuggestionTier | null {
      const selected = readJson(selection)?.tier
      const installed = models.map(({ tier }) => tier).filter(isInstalled)
      return installed.find((tier) => tier === selected) ?? installed[0] ?? null
    },
    async select(tier: SuggestionTier): Promise<void> {
      await writeJson(selection, { tier, selectedAt: new Date().toISOString() })
    },
    async markVerified(model: SuggestionModel, weightSha256: string): Promise<void> {
      const { id: modelId, revision } = model
      const installedAt = new Date().toISOString()
      await writeJson(join(dirname(weightsOf(model)), 'verified.json'), {
        modelId,
        revision,
        weightSha256,
        installedAt,
      })
    },
    removeAll: () => rm(folder, { recursive: true, force: true, maxRetries: 5 }),
  }
}
