import { z } from 'zod'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { handleChecked, type Page } from '../../channels/index.ts'
import { describeFailure } from '../../downloads/index.ts'
import type { Context } from '../context.ts'
import type { LocalRuntimeInstaller } from '../runtime/index.ts'
import { cleanSuggestionText } from './clean-suggestion.ts'
import type { LocalSuggestionModel } from './local-suggestion-model.ts'
import type { SuggestionProcessAnswer } from './model-process.ts'
import type { SuggestionModelFiles } from './models.ts'

const tierSchema = z.object({ tier: z.enum(['mini', 'standard']) })
const invalidTier = { schema: tierSchema, refusal: { success: false, error: 'invalid model tier' } } as const

const requestId = z.string().min(1).max(128)
export const generationSchema = z.object({
  requestId,
  // Protected notes never reach the model.
  notePath: z.string().refine((path) => !isLockedFilePath(path)),
  prefix: z.string().max(8000),
  suffix: z.string().max(2000),
})

interface GenerationResult {
  text: string
  cancelled: boolean
  firstTokenLatencyMs?: number
}

function normalizeGenerationResult(value: unknown): GenerationResult {
  const { text, cancelled, firstTokenLatencyMs } = (value ?? {}) as Partial<Record<string, unknown>>
  return {
    text: typeof text === 'string' ? text : '',
    cancelled: cancelled === true,
    ...(typeof firstTokenLatencyMs === 'number' && { firstTokenLatencyMs }),
  }
}

/** Returns a failure in words. */
async function attempt<Data extends object>(work: () => Promise<Data | void>, fallback: string) {
  try {
    return { success: true, ...((await work()) as Data) } as const
  } catch (error) {
    return { success: false, error: describeFailure(error) || fallback } as const
  }
}

interface Given extends Pick<Context, 'channels'> {
  files: SuggestionModelFiles
  model: LocalSuggestionModel
  getInstaller: () => Promise<LocalRuntimeInstaller | null>
  isSwitchedOn: () => boolean
}

export function registerLocalSuggestionIpc({ channels, files, model, getInstaller, isSwitchedOn }: Given): void {
  /** Those in progress, with whether they were cancelled. */
  const generations = new Map<string, { isCancelled: boolean }>()

  channels.handle('local-suggestion-model-status', async () => {
    const selectedTier = files.readSelectedTier()
    const downloadingTier = model.getDownloadingTier()
    const { id: modelId, weightBytes: sizeBytes } = files.modelOf(selectedTier ?? 'mini')
    return {
      success: true,
      state: selectedTier ? 'ready' : downloadingTier ? 'downloading' : 'not-downloaded',
      selectedTier,
      downloadingTier,
      runtime: await (await getInstaller())?.status(),
      modelId,
      sizeBytes,
      models: files.models.map(({ tier, label, description, telemetryId, id, weightFile, weightBytes }) => ({
        tier,
        label,
        description,
        telemetryId,
        modelId: id,
        weightFile,
        sizeBytes: weightBytes,
        installed: files.isInstalled(tier),
      })),
    }
  })

  handleChecked(channels, 'local-suggestion-model-download', invalidTier, (page, { tier }) =>
    attempt(
      () =>
        model.downloadLocalSuggestionModel(tier, (progress) =>
          page.send('local-suggestion:download-progress', progress),
        ),
      'download failed',
    ),
  )
  handleChecked(channels, 'local-suggestion-model-select', invalidTier, (_page, { tier }) =>
    attempt(async () => {
      await model.selectLocalSuggestionModel(tier)
      // The model was started only to test it.
      if (!isSwitchedOn()) model.stopLocalModel()
    }, 'model selection failed'),
  )
  channels.handle('local-suggestion-model-cancel', async () => {
    await model.cancelLocalModelWork()
    return { success: true }
  })
  channels.handle('local-suggestion-model-delete', () => attempt(model.deleteLocalModels, 'delete failed'))

  channels.handle('local-suggestion-runtime-download', async (page) => {
    if (model.getDownloadingTier()) return { success: false, error: 'A model download is already in progress' }
    const answer = await attempt(
      () => model.downloadLocalRuntime((progress) => page.send('local-suggestion:runtime-progress', progress)),
      'Hardware support download failed',
    )
    const finished = { file: '', received: 0, total: 0, percent: 0, finished: true }
    page.send('local-suggestion:runtime-progress', finished)
    return answer
  })

  channels.handle('local-suggestion-model-warmup', () =>
    attempt(async () => {
      const start = performance.now()
      await model.ensureLocalModel()
      return { latencyMs: performance.now() - start }
    }, 'model warmup failed'),
  )

  async function generate(page: Page, request: z.output<typeof generationSchema>) {
    const { requestId: clientRequestId, prefix, suffix } = request
    const start = performance.now()
    const latencyMs = () => performance.now() - start
    const generation = { isCancelled: false }
    generations.set(clientRequestId, generation)
    const sendPartial = ({ result, latencyMs: modelLatencyMs }: SuggestionProcessAnswer) => {
      const suggestion = cleanSuggestionText(result)
      if (!suggestion || generation.isCancelled) return
      const partial = { requestId: clientRequestId, suggestion, latencyMs: modelLatencyMs ?? latencyMs() }
      page.send('local-suggestion:partial', partial)
    }
    try {
      const process = await model.ensureLocalModel()
      if (generation.isCancelled) return { cancelled: true, latencyMs: latencyMs() }
      const answer = await process.sendRequest({ type: 'suggest', clientRequestId, prefix, suffix }, sendPartial)
      const { text, cancelled, firstTokenLatencyMs } = normalizeGenerationResult(answer)
      const suggestion = (!cancelled && cleanSuggestionText(text)) || undefined
      return { suggestion, cancelled, latencyMs: latencyMs(), firstTokenLatencyMs }
    } finally {
      generations.delete(clientRequestId)
    }
  }
  handleChecked(channels, 'local-suggestion-generate', { schema: generationSchema }, (page, request) =>
    attempt(() => generate(page, request), 'suggestion failed'),
  )
  handleChecked(
    channels,
    'local-suggestion-generation-cancel',
    { schema: z.object({ requestId }), refusal: { success: false } },
    (_page, { requestId: clientRequestId }) => {
      const generation = generations.get(clientRequestId)
      if (generation) {
        generation.isCancelled = true
        model.cancelGeneration(clientRequestId)
      }
      return { success: true }
    },
  )
}
