import { estimateTokens, LETTERS_PER_TOKEN, readOllamaContext, type AIConfig } from '../providers/index.ts'
import type { RetrievedNote } from '../retrieval/index.ts'

/** A processor reads some 60 tokens a second: with more notes, the first word takes minutes. */
const FEW_NOTES = 2000
/** Three of them are few notes, also with some accents. */
const SHORT_EXCERPT = 1900
/** The rules that go with each question, and the question. */
const PROMPT = 1000
const ANSWER = 1000

/** What a model on the user's own machine is given to read, in tokens. */
interface LocalRoom {
  /** For the request without its answer. */
  request: number
  notes: number
  /** The longest part of each note, in letters. */
  excerpt(at: number): number
}

interface NotesToRead {
  count: number
  /** The user has set how many notes are given: only the model itself limits them then. */
  isCountSet: boolean
  /** The user chose these notes for the question. */
  areChosen: boolean
}

export async function measureLocalRoom(
  config: AIConfig,
  { count, isCountSet, areChosen }: NotesToRead,
): Promise<LocalRoom> {
  const request = (await readOllamaContext(config)) - ANSWER
  const free = Math.max(0, request - PROMPT)
  const notes = isCountSet ? free : Math.min(FEW_NOTES, free)
  if (!isCountSet && !areChosen) return { request, notes, excerpt: () => SHORT_EXCERPT }
  // They are shortened, so that none is left out. The first one chosen is the open note, which the question is about.
  const letters = notes * LETTERS_PER_TOKEN
  const first = areChosen && count > 2 ? letters / 2 : letters / count
  return {
    request,
    notes: Infinity,
    excerpt: (at) => Math.floor(at === 0 ? first : (letters - first) / (count - 1)),
  }
}

/** The best notes that there is room for, one at least. */
export function takeNotes(notes: readonly RetrievedNote[], room: number): RetrievedNote[] {
  let left = room
  return notes.filter(({ snippet }, at) => {
    left -= estimateTokens(snippet)
    return at === 0 || left >= 0
  })
}
