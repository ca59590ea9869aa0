export const LIVE_LEVEL_BUFFER_SIZE = 64
const LOUDNESS = 2.5

export interface LevelMeter {
  follow(): void
  rest(): void
  close(): void
}

/** Each level is drawn, which costs much without the graphics card. */
const SLOW_MS = 1000 / 12

/** Reports the input level of a microphone, from 0 to 1, with every frame or slowly. */
export function createLevelMeter(
  stream: MediaStream,
  { isSlow, onLevel }: { isSlow: boolean; onLevel(level: number): void },
): LevelMeter {
  const context = new AudioContext()
  const analyser = context.createAnalyser()
  analyser.fftSize = 256
  const source = context.createMediaStreamSource(stream)
  source.connect(analyser)
  const samples = new Uint8Array(analyser.fftSize / 2)
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function follow() {
    if (isSlow) timer = setTimeout(measure, SLOW_MS)
    else frame = requestAnimationFrame(measure)
  }
  function measure() {
    analyser.getByteTimeDomainData(samples)
    const power = samples.reduce((sum, sample) => sum + ((sample - 128) / 128) ** 2, 0) / samples.length
    onLevel(Math.min(1, Math.sqrt(power) * LOUDNESS))
    follow()
  }
  function rest() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
  return {
    follow() {
      rest()
      follow()
    },
    rest,
    close() {
      rest()
      source.disconnect()
      context.close().catch(() => {})
    },
  }
}
