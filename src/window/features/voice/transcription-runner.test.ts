import { expect, test, vi } from 'vitest'
import type { VoicePort } from '#core/platform/index.ts'
import { appStore } from '#core/workspace/index.ts'
import type { AudioRecording } from '#shared/channels/attachments.ts'
import { createTranscriptionRunner } from './transcription-runner.ts'
import type { VoiceTranscriptionSettings } from './transcription-settings.ts'

const keys = { openaiApiKey: '__STORED__', geminiApiKey: '', isSignedIn: false }
const settings: VoiceTranscriptionSettings = { provider: 'openai', language: 'en', whisperModelTier: 'base', ...keys }

/** The main process with one recording. */
function prepare(given: { row?: Partial<AudioRecording>; port?: Partial<VoicePort>; settings?: object } = {}) {
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockImplementation(() => {})
  const row = { id: 'a', note_path: 'a.md', transcript_text: null, ...given.row } as AudioRecording
  const done = async () => ({ success: true }) as const
  const port = {
    listPendingTranscriptions: vi.fn(async () => [row]),
    claimTranscription: vi.fn(done),
    updateTranscriptStatus: vi.fn(done),
    saveTranscriptDraft: vi.fn(done),
    applyTranscript: vi.fn(done),
    readAudioBytes: async () => ({ success: true, bytes: new Uint8Array([1]) }) as const,
    transcribeInCloud: vi.fn(async () => ({ success: true, text: 'from the cloud' }) as const),
    ...given.port,
  }
  const statuses: unknown[][] = []
  const local = vi.fn(async () => 'from this machine')
  const runner = createTranscriptionRunner({
    adapter: port as unknown as VoicePort,
    readSettings: () => ({ ...settings, ...given.settings }),
    onStatusChange: (_id, status, error) => void statuses.push(error === null ? [status] : [status, error]),
    transcribeLocally: local,
  })
  return { port, runner, statuses, local }
}

const NO_KEY = 'OpenAI API key is not set. Add one in Settings -> AI to enable transcription.'
const NOT_READY =
  'Local Whisper is not ready (download a model in Settings -> AI -> Voice) and no API key is configured to fall back to.'
const refused = (error: string) => async () => ({ success: false, error }) as const

test.each<[string, Parameters<typeof prepare>[0], unknown[][], applied?: object]>([
  ['a transcript', {}, [['running'], ['complete']], { transcript: 'from the cloud', provider: 'openai' }],
  [
    'a draft from before a crash',
    { row: { transcript_text: 'draft', transcript_provider: 'whisperLocal' } },
    [['running'], ['complete']],
    { transcript: 'draft', provider: 'whisperLocal' },
  ],
  ['no wish for one', { settings: { provider: 'none' } }, [['skipped']]],
  ['a missing key', { settings: { openaiApiKey: '' } }, [['pending', NO_KEY]]],
  ['a lost claim', { port: { claimTranscription: refused('Transcription is no longer pending.') } }, []],
  ['a refusal', { port: { transcribeInCloud: refused('busy') } }, [['running'], ['failed', 'busy']]],
  [
    'a note that was deleted meanwhile',
    { port: { applyTranscript: refused('gone'), updateTranscriptStatus: refused('Recording not found.') } },
    [['running'], ['skipped']],
  ],
])('%s', async (_name, given, expected, applied) => {
  const { runner, port, statuses } = prepare(given)
  await Promise.all([runner.runTranscriptionForRecording('a'), runner.runTranscriptionForRecording('a')])
  expect(statuses).toEqual(expected)
  if (applied) expect(port.applyTranscript).toHaveBeenCalledExactlyOnceWith({ recordingId: 'a', ...applied })
})

test('what this machine can not do goes to a service with a key, and fails without one', async () => {
  const provider = 'whisperLocal'
  const withKey = prepare({ settings: { provider } })
  withKey.local.mockRejectedValue(new Error('model_missing'))
  await withKey.runner.pollOnce()
  expect(withKey.port.applyTranscript).toHaveBeenCalledWith(expect.objectContaining({ provider: 'openai' }))

  const without = prepare({ settings: { provider, openaiApiKey: '' } })
  without.local.mockRejectedValue(new Error('model_missing'))
  await without.runner.runTranscriptionForRecording('a')
  expect(without.statuses).toEqual([['running'], ['failed', NOT_READY]])
  expect(without.port.transcribeInCloud).not.toHaveBeenCalled()
})

test.each(['interrupted', 'The connection to the main process was lost'])(
  'a recording stays here and pending after "%s"',
  async (reason) => {
    const { runner, local, statuses, port } = prepare({ settings: { provider: 'whisperLocal' } })
    local.mockRejectedValueOnce(new Error(reason))
    await runner.runTranscriptionForRecording('a')
    expect(statuses).toEqual([['running'], ['pending']])
    expect(port.transcribeInCloud).not.toHaveBeenCalled()
    expect(port.updateTranscriptStatus).not.toHaveBeenCalled()
    await runner.pollOnce()
    expect(statuses.at(-1)).toEqual(['complete'])
  },
)

test.each([
  ['spawn_failed: out of memory', 'a.md', 'Local Whisper failed: out of memory'],
  ['Could not read audio file from disk.', 'a.md', 'Could not read audio file from disk.'],
  ['model_missing', 'a.md.yorv-lock', expect.stringContaining('protected notes are never sent')],
])('%s in %s is told as what it is', async (reason, note_path, told) => {
  const openaiApiKey = note_path === 'a.md' ? '' : '__STORED__'
  appStore.setState({ unlockedProtectedRoots: ['a.md.yorv-lock'] })
  const { runner, local, statuses, port } = prepare({
    row: { note_path },
    settings: { provider: 'whisperLocal', openaiApiKey },
  })
  local.mockRejectedValue(new Error(reason))
  await runner.runTranscriptionForRecording('a')
  expect(statuses).toEqual([['running'], ['failed', told]])
  expect(port.transcribeInCloud).not.toHaveBeenCalled()
})

test('a locked note waits for its password before anything is written down', async () => {
  appStore.setState({ unlockedProtectedRoots: [] })
  const { runner, local, statuses } = prepare({
    row: { note_path: 'a.md.yorv-lock' },
    settings: { provider: 'whisperLocal' },
  })
  await runner.runTranscriptionForRecording('a')
  expect([statuses, local.mock.calls]).toEqual([[['failed', expect.stringContaining('locked')]], []])
})

test('half an hour of speech keeps its claim until it is written down', async () => {
  vi.useFakeTimers()
  const renewTranscription = vi.fn(async () => ({ success: true }) as const)
  const { runner, local, statuses } = prepare({ settings: { provider: 'whisperLocal' }, port: { renewTranscription } })
  local.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 7 * 60_000, 'long')))
  const run = runner.runTranscriptionForRecording('a')
  await vi.advanceTimersByTimeAsync(7 * 60_000)
  await run
  vi.useRealTimers()
  expect(statuses).toEqual([['running'], ['complete']])
  expect(renewTranscription.mock.calls.length).toBeGreaterThanOrEqual(6)
})
