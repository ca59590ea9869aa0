import { createRequire } from 'node:module'
import type { Hunspell } from 'hunspell-asm'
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

/** The best of each language in turn: nobody says in which one a word was meant. */
function suggestions(checkers: Hunspell[], word: string): string[] {
  const lists = checkers.map((checker) => checker.suggest(word))
  const mixed = Array.from({ length: MOST_SUGGESTIONS }, (_, rank) => lists.flatMap((list) => list[rank] ?? [])).flat()
  return [...new Set(mixed)].slice(0, MOST_SUGGESTIONS)
}

const loaded = load()

async function answer({ id, kind, word }: SpellingRequest): Promise<void> {
  const checkers = await loaded
  const known = () => checkers.some((checker) => checker.spell(word))
  let value: SpellingAnswer['value'] = null
  if (kind === 'is-misspelled') value = !known()
  if (kind === 'suggestions') value = known() ? [] : suggestions(checkers, word)
  if (kind === 'add-word') checkers[0]!.addWord(word)
  process.send!({ id, value } satisfies SpellingAnswer)
}

// Without its dictionaries this process ends, and its parent starts another.
process.on('message', (request: SpellingRequest) => void answer(request))
process.on('disconnect', () => process.exit())
