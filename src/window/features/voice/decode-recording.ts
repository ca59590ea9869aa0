const SAMPLE_RATE = 16_000
const LONGEST_SECONDS = 1800
const SAMPLES_AT_ONCE = 500_000

class AudioTooLongError extends Error {
  override readonly name = 'AudioTooLongError'
  constructor(seconds: number) {
    const cap = LONGEST_SECONDS / 60
    super(`Recording is ${Math.round(seconds / 60)} min; local transcription is capped at ${cap} min.`)
  }
}

export interface AudioContextFactory {
  createAudioContext(): Pick<AudioContext, 'decodeAudioData' | 'close'>
  createOfflineContext(
    channels: number,
    frames: number,
    sampleRate: number,
  ): Pick<OfflineAudioContext, 'createBufferSource' | 'destination' | 'startRendering'>
}

const defaultAudioContextFactory: AudioContextFactory = {
  createAudioContext: () => new AudioContext(),
  createOfflineContext: (...format) => new OfflineAudioContext(...format),
}

/** Returns a WAV file with one channel of 16-bit samples. */
async function encodeWav(samples: Float32Array, sampleRate: number): Promise<Uint8Array> {
  const header = 44
  const bytes = new Uint8Array(header + samples.length * 2)
  const view = new DataView(bytes.buffer)
  const text = (at: number, value: string) => bytes.set(new TextEncoder().encode(value), at)
  text(0, 'RIFF')
  view.setUint32(4, bytes.length - 8, true)
  text(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * 2, true)
  view.setUint16(32, 2, true)
  view.setUint16(34, 16, true)
  text(36, 'data')
  view.setUint32(40, samples.length * 2, true)
  const sound = new Int16Array(bytes.buffer, header)
  for (let from = 0; from < samples.length; from += SAMPLES_AT_ONCE) {
    const end = Math.min(samples.length, from + SAMPLES_AT_ONCE)
    for (let at = from; at < end; at++) sound[at] = Math.max(-1, Math.min(1, samples[at]!)) * 0x7fff
    // The user may be typing.
    if (end < samples.length) await new Promise((resolve) => setTimeout(resolve))
  }
  return bytes
}

/** Returns a WAV file with one channel and 16 kHz, as the speech-to-text program needs it. */
export async function decodeForLocalTranscription(
  bytes: Uint8Array,
  factory: AudioContextFactory = defaultAudioContextFactory,
): Promise<Uint8Array> {
  const context = factory.createAudioContext()
  let sound: AudioBuffer
  try {
    // Decoding takes the buffer away from its owner.
    sound = await context.decodeAudioData(new Uint8Array(bytes).buffer)
  } finally {
    context.close().catch(() => {})
  }
  if (sound.duration > LONGEST_SECONDS) throw new AudioTooLongError(sound.duration)
  const frames = Math.max(1, Math.ceil(sound.duration * SAMPLE_RATE))
  const offline = factory.createOfflineContext(1, frames, SAMPLE_RATE)
  const source = offline.createBufferSource()
  source.buffer = sound
  source.connect(offline.destination)
  source.start(0)
  const rendered = await offline.startRendering()
  return encodeWav(rendered.getChannelData(0), SAMPLE_RATE)
}
