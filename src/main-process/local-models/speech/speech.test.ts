import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { processFile } from '#desktop/process-file.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { makeSpeech, makeWav } from '../fixtures/recordings.ts'
import { makeTinySpeechModel } from '../fixtures/tiny-speech-model.ts'
import { whisperTranscribeSchema } from './channels.ts'
import { createWhisperDownloads } from './download.ts'
import { WHISPER_MODELS, whisperModelPath } from './models.ts'
import { createLocalTranscription } from './transcribe.ts'

afterEach(() => void vi.unstubAllEnvs())

test('a recording becomes text, and leaves nothing behind', { timeout: 120_000 }, async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const platformDataFolder = tempFolder()
  const temporary = tempFolder()
  vi.stubEnv('TMPDIR', temporary)
  const { transcribeLocally, stopTranscriptions } = createLocalTranscription({
    platformDataFolder,
    getSetting: () => 'tiny' as never,
  })
  const wavBytes = makeWav(makeSpeech(20))
  expect(await transcribeLocally({ wavBytes, tier: 'base' })).toEqual({ success: false, error: 'model_missing' })

  const model = whisperModelPath(platformDataFolder, 'tiny')
  mkdirSync(dirname(model), { recursive: true })
  writeFileSync(model, makeTinySpeechModel([' Buy', ' milk', ' tomorrow.']))
  const heard = { success: true, text: 'Buy milk tomorrow.', tier: 'tiny' }
  expect(await transcribeLocally({ wavBytes, language: 'de' })).toEqual(heard)
  expect(await transcribeLocally({ wavBytes: makeWav(makeSpeech(0.8)) })).toEqual(heard)
  // This model makes up a sentence for every sound, so it must not get one without speech.
  const silence = makeWav(new Float32Array(16_000 * 20))
  expect(await transcribeLocally({ wavBytes: silence })).toEqual({ ...heard, text: '' })
  expect(await transcribeLocally({ wavBytes: Buffer.from('no sound') })).toEqual({
    success: false,
    error: expect.stringMatching(/^spawn_failed: (?!Command failed)./),
  })

  writeFileSync(model, makeTinySpeechModel([' [', 'BLANK_AUDIO', ']']))
  expect(await transcribeLocally({ wavBytes })).toEqual({ ...heard, text: '' })

  const long = makeWav(makeSpeech(600))
  const gone = new AbortController()
  for (const [run, end] of [
    [transcribeLocally({ wavBytes: long }, gone.signal), () => gone.abort()],
    [transcribeLocally({ wavBytes: long }), stopTranscriptions],
  ] as const) {
    await expect.poll(() => readdirSync(temporary), { timeout: 30_000 }).not.toEqual([])
    // Other users of the machine see the temporary folder, too.
    for (const name of readdirSync(temporary)) expect(statSync(join(temporary, name)).mode & 0o077).toBe(0)
    await end()
    expect(await run).toEqual({ success: false, error: 'interrupted' })
  }
  expect(readdirSync(temporary)).toEqual([])
})

test('nothing of a recording is left when the program is killed meanwhile', { timeout: 60_000 }, async () => {
  const folder = tempFolder()
  const [model, recording] = [join(folder, 'model.bin'), join(folder, 'recording.wav')]
  writeFileSync(model, makeTinySpeechModel([' Buy', ' milk', ' tomorrow.']))
  writeFileSync(recording, makeWav(makeSpeech(600)))
  const program = spawn(process.execPath, ['-e', ''])
  await once(program, 'exit')
  const args = ['-m', model, '-f', recording, '-oj', '-of', join(folder, 'text'), '-np', '--parent', `${program.pid}`]
  await once(spawn(process.execPath, [processFile('whisper-cli'), ...args]), 'exit')
  expect(readdirSync(folder)).toEqual(['model.bin'])
})

test.each([
  ['a language of 9 characters', { wavBytes: new Uint8Array(1), language: 'x'.repeat(9) }],
  ['text for bytes', { wavBytes: 'RIFF' }],
])('refused: %s', (_what, value) => {
  expect(whisperTranscribeSchema.safeParse(value).success).toBe(false)
})

test('a model comes from the first source that has it whole', async () => {
  const whole = Buffer.alloc(100_000, 'model')
  const answers: Record<string, Buffer> = {
    '/whole': whole,
    '/other': Buffer.alloc(100_000),
    '/cut': Buffer.alloc(40_000),
    '/endless': Buffer.alloc(200_000),
  }
  const server = createServer(({ url }, response) => {
    const answer = answers[dirname(url!)]
    response.writeHead(answer ? 200 : 404).end(answer)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`

  const dataFolder = tempFolder()
  const sha256 = createHash('sha256').update(whole).digest('hex')
  const models = { ...WHISPER_MODELS, tiny: { ...WHISPER_MODELS.tiny, approxBytes: whole.length, sha256 } }
  const progress = vi.fn()
  const download = (...names: string[]) =>
    createWhisperDownloads({ dataFolder, models, sources: names.map((name) => `http://${host}/${name}`) })(
      'tiny',
      progress,
    )
  const path = whisperModelPath(dataFolder, 'tiny')

  expect(await download('whole-not', 'missing')).toEqual({ success: false, error: `HTTP 404 from ${host}` })
  expect(await download('missing', 'cut')).toEqual({ success: false, error: 'download truncated' })
  expect(await download('cut', 'other')).toEqual({ success: false, error: 'checksum mismatch' })
  expect(await download('endless')).toEqual({ success: false, error: 'download larger than expected' })
  expect(readdirSync(dirname(path))).toEqual([])
  expect(await download('missing', 'other', 'whole')).toEqual({ success: true })
  expect(progress).toHaveBeenLastCalledWith(whole.length, whole.length)
  expect(readFileSync(path).equals(whole)).toBe(true)
  expect(await download('missing')).toEqual({ success: true })
  expect(existsSync(`${path}.partial`)).toBe(false)
})
