import { estimateTokens, LETTERS_PER_TOKEN, readOllamaContext, type AIConfig } from '../providers/index.ts'
import type { RetrievedNote } from '../retrieval/index.ts'

/**
 * In tokens. A processor reads some 60 tokens a second, so with more notes the first word of the answer takes minutes.
 */
const FEW_NOTES = 2000
/** In letters. Three excerpts of this length fit into `FEW_NOTES`, also if some letters have accents. */
const SHORT_EXCERPT = 1900
/** In tokens, for the rules that go with each question, and the question itself. */
const PROMPT = 1000
const ANSWER = 1000

/** How much text a model on the user's own machine gets, in tokens. */
interface LocalRoom {
  /** The whole request, without the answer. */
  request: number
  notes: number
  /** In letters, of the best pieces of all notes together. Zero if each note is to get its own excerpt. */
  pieces: number
  /** The greatest length of each note's excerpt, in letters. */
  excerpt(at: number): number
}

interface NotesToRead {
  count: number
  /** The user has set the number of notes, so only the model's context limits them. */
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
  if (!isCountSet && !areChosen) {
    const pieces = Math.min(3 * SHORT_EXCERPT, notes * LETTERS_PER_TOKEN)
    return { request, notes, pieces, excerpt: () => SHORT_EXCERPT }
  }
  // All notes are shortened, so that none is left out. The first chosen one is the open note, which the question is
  // about.
  const letters = notes * LETTERS_PER_TOKEN
  const first = areChosen && count > 2 ? letters / 2 : letters / count
  return {
    request,
    notes: Infinity,
    pieces: 0,
    excerpt: (at) => Math.floor(at === 0 ? first : (letters - first) / (count - 1)),
  }
}

/** Returns the best notes that fit, at least one. */
export function takeNotes(notes: readonly RetrievedNote[], room: number): RetrievedNote[] {
  let left = room
  return notes.filter(({ snippet }, at) => {
    left -= estimateTokens(snippet)
    return at === 0 || left >= 0
  })
}
