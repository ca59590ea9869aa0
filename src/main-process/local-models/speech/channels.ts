import { rm } from 'node:fs/promises'
import { z } from 'zod'
import { errorText } from '#shared/result.ts'
import { bytesSchema, handleChecked } from '../../channels/index.ts'
import { serviceAddresses } from '../../service-addresses.ts'
import type { Context } from '../context.ts'
import { createWhisperDownloads } from './download.ts'
import { listDownloadedTiers, WHISPER_TIERS, whisperModelPath, whisperModelsDir } from './models.ts'
import { isWhisperPresent, type LocalTranscription } from './transcribe.ts'

const tier = z.enum(WHISPER_TIERS)
const whisperTierSchema = z.object({ tier })
export const whisperTranscribeSchema = z.object({
  wavBytes: bytesSchema,
  language: z.string().max(8).optional(),
  tier: tier.optional(),
})

type Given = Pick<Context, 'channels' | 'platformDataFolder'> & Pick<LocalTranscription, 'transcribeLocally'>

export function registerWhisperIpc({ channels, platformDataFolder: dataFolder, transcribeLocally }: Given): void {
  const { downloads, modelHub } = serviceAddresses()
  const downloadWhisperModel = createWhisperDownloads({
    dataFolder,
    sources: [...(downloads ? [`${downloads}/whisper/models`] : []), `${modelHub}/ggerganov/whisper.cpp/resolve/main`],
  })

  handleChecked(channels, 'whisper-transcribe', { schema: whisperTranscribeSchema }, async (page, recording) => {
    const gone = new AbortController()
    const forget = page.onGone(() => gone.abort())
    return transcribeLocally(recording, gone.signal).finally(forget)
  })
  channels.handle('whisper-model-status', () => ({
    success: true,
    downloaded: listDownloadedTiers(dataFolder),
    modelsDir: whisperModelsDir(dataFolder),
    binaryPresent: isWhisperPresent(),
  }))
  handleChecked(channels, 'whisper-model-download', { schema: whisperTierSchema }, (page, { tier: wanted }) =>
    downloadWhisperModel(wanted, (received, total) =>
      page.send('whisper:download-progress', { tier: wanted, received, total }),
    ),
  )
  handleChecked(channels, 'whisper-model-delete', { schema: whisperTierSchema }, async (_page, { tier: unwanted }) => {
    try {
      await rm(whisperModelPath(dataFolder, unwanted))
      return { success: true }
    } catch (error) {
      return { success: false, error: errorText(error) }
    }
  })
}
