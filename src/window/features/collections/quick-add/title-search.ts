import {
  collectionsController,
  type CollectionDefinition,
  type CollectionLookupAnswer,
} from '#core/collections/index.ts'
import { createNewestOnly } from '#core/lib/index.ts'

const SEARCH_DELAY = 300

/** Looks titles up while they are being typed. Only the answer to the last text counts. */
export function createTitleSearch(
  definition: CollectionDefinition,
  onAnswer: (answer: CollectionLookupAnswer) => void,
) {
  const start = createNewestOnly()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Returns whether an answer will come; none does for an empty text. */
  function search(text: string): boolean {
    clearTimeout(timer)
    const isNewest = start()
    if (!text.trim() || !definition.provider) return false
    timer = setTimeout(async () => {
      const answer = await collectionsController.lookup(definition, text.trim())
      if (isNewest()) onAnswer(answer)
    }, SEARCH_DELAY)
    return true
  }

  return { search, stop: () => void search('') }
}
