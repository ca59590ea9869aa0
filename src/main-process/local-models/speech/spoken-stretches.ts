export const SAMPLE_RATE = 16_000

/** Samples in a frame of 30 ms. */
const FRAME = 480
/** Frames in a window. `LOUD_IN_WINDOW` of them must be loud, since a click or a key is shorter than a word. */
const WINDOW = 10
const LOUD_IN_WINDOW = 4
/** Kept before and after each loud stretch, since words begin and end quietly. */
const BEFORE = 0.3 * SAMPLE_RATE
const AFTER = 0.6 * SAMPLE_RATE
/** Shorter pauses are not cut out: under noise they may be quiet words. */
const SHORTEST_CUT = 2 * SAMPLE_RATE
/** Shorter ones may be within a sentence. */
const SHORTEST_PAUSE = 0.8 * SAMPLE_RATE
/** The factor of a filter that removes sounds below some 200 Hz. */
const RUMBLE_FILTER = 0.92
const SILENCE = 2e-4
/** The speech engine ignores recordings of less than a second. */
const SHORTEST_SOUND = 1.2 * SAMPLE_RATE
/** Speech must be louder than the noise by this factor, which a fan never reaches. */
const LEAST_RISE = 1.6

/** Measures the loudness of each frame, without the rumble below speech. */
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

/** Returns the lowest loudness that counts as speech, or infinity if nobody speaks. */
function findThreshold(loudness: Float32Array): number {
  const sorted = loudness.toSorted()
  const noise = sorted[Math.floor(sorted.length * 0.1)] ?? 0
  // The loudest frames may be a bang, so the first measure leaves them out. But if a long recording holds only one
  // sentence, they are that sentence, and the second measure finds it.
  const loudest = [sorted[Math.floor(sorted.length * 0.98)], sorted.at(-WINDOW)]
  const speech = loudest.find((level = 0) => level >= Math.max(SILENCE, noise * LEAST_RISE))
  if (!speech) return Infinity
  return Math.max(SILENCE, speech * 0.02, Math.min(noise * 2.5, Math.max(noise * 1.3, speech * 0.25)))
}

/** Returns the frames in which a word may begin. */
function* findLoudFrames(samples: Float32Array): Generator<number> {
  const loudness = measureFrames(samples)
  const threshold = findThreshold(loudness)
  for (let frame = 0; frame < loudness.length; frame++) {
    if (loudness[frame]! < threshold) continue
    const loud = loudness.subarray(frame, frame + WINDOW).filter((value) => value >= threshold)
    if (loud.length >= LOUD_IN_WINDOW) yield frame
  }
}

/** Returns the middle of each pause between sentences, in samples. */
export function findPauses(samples: Float32Array): number[] {
  const pauses: number[] = []
  let last = Infinity
  for (const frame of findLoudFrames(samples)) {
    if ((frame - last) * FRAME >= SHORTEST_PAUSE) pauses.push(Math.round((frame + last) / 2) * FRAME)
    last = frame
  }
  return pauses
}

/** Returns the stretches in which somebody may be speaking, in samples. */
export function findSpokenStretches(samples: Float32Array): [from: number, to: number][] {
  const stretches: [number, number][] = []
  for (const frame of findLoudFrames(samples)) {
    const from = Math.max(0, frame * FRAME - BEFORE)
    const to = Math.min(samples.length, (frame + WINDOW) * FRAME + AFTER)
    const last = stretches.at(-1)
    if (last && from - last[1] < SHORTEST_CUT) last[1] = to
    else stretches.push([from, to])
  }
  return stretches
}

/**
 * Cuts out everything but the stretches in which somebody may be speaking, since the engine makes up words for silence
 * and noise.
 */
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
