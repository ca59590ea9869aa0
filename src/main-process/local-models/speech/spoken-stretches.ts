export const SAMPLE_RATE = 16_000

/** Of 30 ms. */
const FRAME = 480
/** As many of a window's frames must be loud: a click or a key is shorter than a word. */
const WINDOW = 10
const LOUD_IN_WINDOW = 4
/** The quiet beginnings and ends of words. */
const BEFORE = 0.3 * SAMPLE_RATE
const AFTER = 0.6 * SAMPLE_RATE
/** Shorter pauses stay as they are: under noise they may be quiet words. */
const SHORTEST_CUT = 2 * SAMPLE_RATE
/** Lets pass what is above some 200 Hz. */
const RUMBLE_FILTER = 0.92
const SILENCE = 2e-4
/** The engine takes what lasts less than a second for nothing. */
const SHORTEST_SOUND = 1.2 * SAMPLE_RATE
/** By how much speech rises above what lies under it. A fan never does. */
const LEAST_RISE = 1.6

/** How loud each frame is, without the rumble below speech. */
function measureFrames(samples: Float32Array): Float32Array {
  const loudness = new Float32Array(Math.ceil(samples.length / FRAME))
  let [last, filtered] = [0, 0]
  for (let frame = 0, at = 0; frame < loudness.length; frame++) {
    const end = Math.min(samples.length, at + FRAME)
    const count = end - at
    let power = 0
    for (; at < end; at++) {
      filtered = RUMBLE_FILTER * (filtered + samples[at]! - last)
      power += filtered ** 2
      last = samples[at]!
    }
    loudness[frame] = Math.sqrt(power / count)
  }
  return loudness
}

/** How loud a frame of speech is at least; infinite if nobody speaks. */
function findThreshold(loudness: Float32Array): number {
  const sorted = loudness.toSorted()
  const noise = sorted[Math.floor(sorted.length * 0.1)] ?? 0
  // The loudest frames may be a bang. But they are all that is left of one sentence in half an hour.
  const loudest = [sorted[Math.floor(sorted.length * 0.98)], sorted.at(-WINDOW)]
  const speech = loudest.find((level = 0) => level >= Math.max(SILENCE, noise * LEAST_RISE))
  if (!speech) return Infinity
  return Math.max(SILENCE, speech * 0.02, Math.min(noise * 2.5, Math.max(noise * 1.3, speech * 0.25)))
}

/** From where to where somebody may be speaking, in samples. */
export function findSpokenStretches(samples: Float32Array): [from: number, to: number][] {
  const loudness = measureFrames(samples)
  const threshold = findThreshold(loudness)
  const stretches: [number, number][] = []
  for (let frame = 0; frame < loudness.length; frame++) {
    if (loudness[frame]! < threshold) continue
    const loud = loudness.subarray(frame, frame + WINDOW).filter((value) => value >= threshold)
    if (loud.length < LOUD_IN_WINDOW) continue
    const from = Math.max(0, frame * FRAME - BEFORE)
    const to = Math.min(samples.length, (frame + WINDOW) * FRAME + AFTER)
    const last = stretches.at(-1)
    if (last && from - last[1] < SHORTEST_CUT) last[1] = to
    else stretches.push([from, to])
  }
  return stretches
}

/** Only the stretches in which somebody may be speaking. From silence and noise, the engine makes up words. */
export function keepSpeech(samples: Float32Array): Float32Array {
  const stretches = findSpokenStretches(samples)
  const length = stretches.reduce((sum, [from, to]) => sum + to - from, 0)
  const speech = new Float32Array(length && Math.max(length, SHORTEST_SOUND))
  let at = 0
  for (const [from, to] of stretches) {
    speech.set(samples.subarray(from, to), at)
    at += to - from
  }
  return speech
}
