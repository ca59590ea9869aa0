import { createRequire } from 'node:module'
import type { Hunspell } from 'hunspell-asm'
import { damerauLevenshteinDistance } from '#shared/edit-distance.ts'
import type { SpellingAnswer, SpellingRequest } from '../spelling/index.ts'

const MOST_SUGGESTIONS = 10

async function load(): Promise<Hunspell[]> {
  // The package's ES module build doesn't load in Node.
  const { loadModule } = createRequire(import.meta.url)('hunspell-asm') as typeof import('hunspell-asm')
  const [factory, ...dictionaries] = await Promise.all([loadModule(), import('dictionary-en'), import('dictionary-de')])
  return dictionaries.map(({ default: { aff, dic } }) =>
    factory.create(factory.mountBuffer(aff), factory.mountBuffer(dic)),
  )
}

/**
 * Takes the best corrections of each language in turn. The language of the word is unknown, so the closest correction
 * comes first.
 */
function suggestions(checkers: Hunspell[], word: string): string[] {
  const distanceTo = ([best = '']: string[]) => damerauLevenshteinDistance(word, best)
  const lists = checkers
    .map((checker) => checker.suggest(word))
    .toSorted((one, other) => distanceTo(one) - distanceTo(other))
  const mixed = Array.from({ length: MOST_SUGGESTIONS }, (_, rank) => lists.flatMap((list) => list[rank] ?? [])).flat()
  return [...new Set(mixed)].slice(0, MOST_SUGGESTIONS)
}

/** The language in which the user writes comes first. */
let checkers: Hunspell[] = []
const loaded = load().then((all) => (checkers = all))

function isKnown(word: string): boolean {
  const knowing = checkers.filter((checker) => checker.spell(word))
  if (knowing.length === 1) checkers = [...new Set([...knowing, ...checkers])]
  return knowing.length > 0
}

async function answer({ id, kind, word }: SpellingRequest): Promise<void> {
  await loaded
  let value: SpellingAnswer['value'] = null
  if (kind === 'is-misspelled') value = !isKnown(word)
  if (kind === 'suggestions') value = isKnown(word) ? [] : suggestions(checkers, word)
  if (kind === 'add-word') checkers[0]!.addWord(word)
  process.send!({ id, value } satisfies SpellingAnswer)
}

// Without its dictionaries this process ends, and its parent process starts another one.
process.on('message', (request: SpellingRequest) => void answer(request))
process.on('disconnect', () => process.exit())
