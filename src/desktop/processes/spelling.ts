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

process.on('message', async ({ id, kind, word }: SpellingRequest) => {
  const checkers = await loaded
  const known = () => checkers.some((checker) => checker.spell(word))
  let value: SpellingAnswer['value'] = null
  if (kind === 'is-misspelled') value = !known()
  if (kind === 'suggestions') value = known() ? [] : suggestions(checkers, word)
  if (kind === 'add-word') checkers[0]!.addWord(word)
  process.send!({ id, value } satisfies SpellingAnswer)
})
process.on('disconnect', () => process.exit())
