import type { VoicePort } from '#core/platform/index.ts'
import type { AudioRecording, CloudTranscriber } from '#shared/channels/attachments.ts'
import { whisperTimeoutMs } from '#shared/channels/local-models.ts'
import { decodeForLocalTranscription } from './decode-recording.ts'
import type { VoiceTranscriptionSettings } from './transcription-settings.ts'
import { withTimeout } from './with-timeout.ts'

type Transcribe = (
  port: VoicePort,
  recording: Pick<AudioRecording, 'id'>,
  settings: Pick<VoiceTranscriptionSettings, 'language'>,
  timeoutMs: number,
) => Promise<string>

/** The main process has the recording and the key, so it makes the call. */
const transcribeWith =
  (provider: CloudTranscriber): Transcribe =>
  async (port, { id }, { language }, timeoutMs) => {
    const answer = await port.transcribeInCloud({ recordingId: id, provider, language, timeoutMs })
    if (!answer.success) throw new Error(answer.error || 'Transcription failed.')
    return answer.text
  }

export const transcribeWithOpenAI = transcribeWith('openai')
export const transcribeWithGemini = transcribeWith('gemini')
export const transcribeWithManagedService = transcribeWith('managed')

/** `bytes` is the recording as it was made. */
export async function transcribeWithLocalWhisper(
  port: VoicePort,
  bytes: Uint8Array,
  { language, whisperModelTier }: Pick<VoiceTranscriptionSettings, 'language' | 'whisperModelTier'>,
): Promise<string> {
  const wavBytes = await decodeForLocalTranscription(bytes)
  const work = port.transcribeLocal({ wavBytes, language, tier: whisperModelTier })
  const answer = await withTimeout(work, 'Local Whisper transcription', whisperTimeoutMs(wavBytes.length))
  if (!answer.success || typeof answer.text !== 'string')
    throw new Error((!answer.success && answer.error) || 'local_failed')
  return answer.text.trim()
}
