import { expect, test } from 'vitest'
import { makeSpeech } from '../fixtures/recordings.ts'
import { findSpokenStretches, SAMPLE_RATE } from './spoken-stretches.ts'

/** The same hiss each time. */
function makeNoise(seconds: number, volume: number): Float32Array {
  let state = 1
  return Float32Array.from({ length: seconds * SAMPLE_RATE }, () => {
    state = (state * 48271) % 0x7fffffff
    return volume * (state / 0x3fffffff - 1)
  })
}
/** Sounds by the second at which they begin. */
function mix(seconds: number, noise: number, sounds: Record<number, Float32Array>): Float32Array {
  const mixed = makeNoise(seconds, noise)
  for (const [second, sound] of Object.entries(sounds)) {
    const start = Number(second) * SAMPLE_RATE
    sound.forEach((sample, at) => (mixed[start + at]! += sample))
  }
  return mixed
}
const click = new Float32Array(800).fill(0.9)

test.each<[string, Float32Array, [from: number, to: number][]]>([
  ['digital silence', mix(10, 0, {}), []],
  ['a fan', mix(10, 0.1, {}), []],
  ['clicks', mix(10, 0.001, { 2: click, 5: click }), []],
  ['whole speech', makeSpeech(10), [[0, 10]]],
  ['a sentence in a long silence', mix(600, 0.001, { 400: makeSpeech(2) }), [[400, 402]]],
  [
    'quiet words after a slammed door',
    mix(30, 0.0005, { 2: makeNoise(0.4, 0.9), 10: makeSpeech(5, 0.01) }),
    [
      [2, 2.4],
      [10, 15],
    ],
  ],
  ['words over a fan', mix(30, 0.01, { 10: makeSpeech(5, 0.2) }), [[10, 15]]],
  [
    'two sentences',
    mix(30, 0.001, { 2: makeSpeech(3), 20: makeSpeech(3) }),
    [
      [2, 5],
      [20, 23],
    ],
  ],
  ['a pause for breath', mix(10, 0.001, { 1: makeSpeech(3), 5: makeSpeech(3) }), [[1, 8]]],
])('speech in %s', (_name, samples, spoken) => {
  const found = findSpokenStretches(samples).map((stretch) => stretch.map((at) => at / SAMPLE_RATE))
  expect(found).toHaveLength(spoken.length)
  for (const [index, [from, to]] of spoken.entries()) {
    const [start, end] = found[index]!
    // With the quiet beginnings and ends of words.
    expect(start).toBeLessThanOrEqual(from)
    expect(start).toBeGreaterThan(from - 1)
    expect(end).toBeGreaterThanOrEqual(to)
    expect(end).toBeLessThan(to + 1)
  }
})
