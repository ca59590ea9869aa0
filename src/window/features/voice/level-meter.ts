export const LIVE_LEVEL_BUFFER_SIZE = 64
const LOUDNESS = 2.5

export interface LevelMeter {
  follow(): void
  rest(): void
  close(): void
}

/** Reports the input level of a microphone, from 0 to 1, with every frame. */
export function createLevelMeter(stream: MediaStream, onLevel: (level: number) => void): LevelMeter {
  const context = new AudioContext()
  const analyser = context.createAnalyser()
  analyser.fftSize = 256
  const source = context.createMediaStreamSource(stream)
  source.connect(analyser)
  const samples = new Uint8Array(analyser.fftSize / 2)
  let frame = 0

  function measure() {
    analyser.getByteTimeDomainData(samples)
    const power = samples.reduce((sum, sample) => sum + ((sample - 128) / 128) ** 2, 0) / samples.length
    onLevel(Math.min(1, Math.sqrt(power) * LOUDNESS))
    frame = requestAnimationFrame(measure)
  }
  const rest = () => cancelAnimationFrame(frame)
  return {
    follow() {
      rest()
      frame = requestAnimationFrame(measure)
    },
    rest,
    close() {
      rest()
      source.disconnect()
      context.close().catch(() => {})
    },
  }
}
