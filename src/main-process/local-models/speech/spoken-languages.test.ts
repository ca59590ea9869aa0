import { expect, test } from 'vitest'
import { makeSpeech } from '../fixtures/recordings.ts'
import { findLanguageParts } from './spoken-languages.ts'
import { SAMPLE_RATE } from './spoken-stretches.ts'

type Sentence = [language: string, seconds: number]
const sentences = (language: string, count: number, seconds = 4): Sentence[] => Array(count).fill([language, seconds])

test.each<[string, Sentence[], string[] | null]>([
  ['one language without a pause', [['de', 60]], null],
  ['one language with short pauses', sentences('de', 12), null],
  ['a remark in another language', [...sentences('en', 6), ['de', 6], ...sentences('en', 6)], null],
  ['a piece that is taken for a similar language', [...sentences('de', 5), ['yi', 11], ...sentences('de', 5)], null],
  ['two languages', [...sentences('de', 6), ...sentences('en', 8)], ['de 24', 'en 32']],
  ['a change in the midst of a piece', [...sentences('de', 4), ...sentences('en', 8)], ['de 16', 'en 32']],
  [
    'three languages',
    [...sentences('de', 6), ...sentences('fr', 7), ...sentences('en', 9)],
    ['de 24', 'fr 28', 'en 36'],
  ],
])('%s', (_what, spoken, expected) => {
  const pause = SAMPLE_RATE
  const length = spoken.reduce((sum, [, seconds]) => sum + seconds * SAMPLE_RATE + pause, 0)
  const recording = new Float32Array(length)
  const languages: [language: string, from: number][] = []
  let at = 0
  for (const [language, seconds] of spoken) {
    recording.set(makeSpeech(seconds), at)
    languages.push([language, at])
    at += seconds * SAMPLE_RATE + pause
  }
  const languageAt = (sample: number) => languages.findLast(([, from]) => from <= sample)![0]
  /** Hears the language in which most is said. */
  const detect = (sound: Float32Array) => {
    const start = sound.byteOffset / Float32Array.BYTES_PER_ELEMENT
    return languageAt(start + Math.min(sound.length, 10 * SAMPLE_RATE) / 2)
  }
  const parts = findLanguageParts(recording, detect)
  expect(
    parts?.map(({ from, to, language }) => {
      const inside = spoken.filter((_sentence, index) => {
        const middle = languages[index]![1] + SAMPLE_RATE
        return middle >= from && middle < to
      })
      return `${language} ${inside.reduce((sum, [, seconds]) => sum + seconds, 0)}`
    }) ?? null,
  ).toEqual(expected)
})
