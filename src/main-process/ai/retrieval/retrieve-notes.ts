import { access, readFile } from 'node:fs/promises'
import { pathBaseName, withoutNoteSuffix } from '#shared/paths/index.ts'
import { wordsOf } from '../../indexing/read-note.ts'
import { isPathInside } from '../../vault/is-path-inside.ts'
import { readableText } from '../../vault/note-texts/decode-note.ts'
import { createExcludedCheck } from '../../vault/ignored-paths.ts'
import type { Context } from '../context.ts'
import { createProtectedCheck } from '../protected-notes.ts'
import { namedNoteResolver } from './named-notes.ts'
import { buildNoteExcerpt } from './note-excerpt.ts'
import type { NormalizedScope } from './scope.ts'

export interface RetrievedNote {
  path: string
  title: string
  /** The part of the note that the model gets. */
  snippet: string
  modified?: number | null
  /** The name by which answers cite the note: S1, S2 … */
  sourceId?: string
}

/** The question and the notes of the previous answer, to which a question such as "And why?" refers. */
export interface EarlierAnswer {
  question: string
  notePaths: readonly string[]
}

/** The ranking needs this many notes, even if fewer are wanted. */
const FEWEST_RANKED = 10

/** However well the pieces of others fit, these notes are never left out because they were changed just now. */
const ALWAYS_READ = 3

/** Copies only these fields, without scores and ranks. */
const toRetrieved = ({ path, title, snippet, modified }: RetrievedNote): RetrievedNote => ({
  path,
  title,
  snippet,
  modified,
})

/** Merges two lists: the best of both first, then the second best and so on, each note once. */
function takeTurns(one: readonly RetrievedNote[], other: readonly RetrievedNote[]): RetrievedNote[] {
  const notes = new Map<string, RetrievedNote>()
  for (let at = 0; at < Math.max(one.length, other.length); at++) {
    for (const note of [one[at], other[at]]) if (note && !notes.has(note.path)) notes.set(note.path, note)
  }
  return [...notes.values()]
}

export type AskBrainRetrieval = ReturnType<typeof createRetrieval>

/** Finds the notes that may answer a question. It reads nothing outside the vault and no protected note. */
export function createRetrieval({
  indexing,
  getSetting,
  getVaultPath,
}: Pick<Context, 'indexing' | 'getSetting' | 'getVaultPath'>) {
  /** Created for each question, since the user can protect folders at any time. */
  function createReadableCheck(): (path: string) => boolean {
    const vault = getVaultPath()
    if (!vault) return () => false
    const { isProtected } = createProtectedCheck(vault)
    return (path) => isPathInside(path, vault) && !isProtected(path)
  }

  /** Returns those of the given notes that may be read. */
  async function findGivenNotes(paths: readonly string[]): Promise<RetrievedNote[]> {
    const isReadable = createReadableCheck()
    const notes = await Promise.all(
      paths.map(async (path) => {
        try {
          if (!isReadable(path)) throw new Error('It is protected or outside the vault')
          await access(path)
          return { path, title: withoutNoteSuffix(pathBaseName(path)), snippet: '' }
        } catch (error) {
          console.warn('[Ask Brain] failed to read scoped note', path, error)
          return null
        }
      }),
    )
    return notes.filter((note) => note !== null)
  }

  async function searchByMeaning(question: string, limit: number, folder: string | null): Promise<RetrievedNote[]> {
    const count = Math.max(limit, FEWEST_RANKED)
    const [vector, candidates] = await Promise.all([
      indexing.embedText(question),
      indexing.reader.searchContent(question, count * 2, folder),
    ])
    const { matched, results } = namedNoteResolver.resolve(question, candidates)
    if (matched) return results
    const search = { query: question, vector, byWords: candidates, limit: count, folder }
    return namedNoteResolver.call(question, (await indexing.reader.hybridSearch(search)).slice(0, limit))
  }

  const searchByWords = async (question: string, limit: number, folder: string | null): Promise<RetrievedNote[]> =>
    namedNoteResolver.call(question, await indexing.reader.searchContent(question, limit, folder))

  async function search(question: string, limit: number, folder: string | null): Promise<RetrievedNote[]> {
    if (getSetting('ai.semanticSearch') && indexing.isVectorStoreReady() && indexing.isEmbeddingModelReady()) {
      try {
        return await searchByMeaning(question, limit, folder)
      } catch (error) {
        console.error('[Ask Brain] Hybrid search failed, falling back to FTS5:', error)
      }
    }
    return searchByWords(question, limit, folder)
  }

  /** Returns the notes of the previous answer, and the notes that fit both questions together. */
  async function searchOn(
    question: string,
    before: EarlierAnswer,
    limit: number,
    folder: string | null,
  ): Promise<RetrievedNote[]> {
    const kept = await findGivenNotes(before.notePaths.filter((path) => isPathInside(path, folder)))
    return [...kept, ...(await search(`${before.question}\n${question}`, limit, folder))]
  }

  return {
    /**
     * Returns the best notes first. A question may or may not refer to the previous one, so this searches for both
     * cases.
     */
    async retrieveAskBrainNotes(
      question: string,
      limit: number,
      { mode, notePaths, folderScope }: NormalizedScope,
      before?: EarlierAnswer,
    ): Promise<RetrievedNote[]> {
      if (mode === 'notes') return findGivenNotes((notePaths ?? []).slice(0, limit))
      let found = await search(question, limit, folderScope)
      if (before && !namedNoteResolver.resolve(question, found).matched)
        found = takeTurns(await searchOn(question, before, limit, folderScope), found).slice(0, limit)
      const isExcluded = createExcludedCheck(getVaultPath() ?? '', getSetting('files.excludedFolders'))
      return found.filter(({ path }) => !isExcluded(path)).map(toRetrieved)
    },

    /**
     * Gives the model the pieces of the notes that fit the question best, instead of an excerpt of each note. Returns null
     * while one of the best notes waits for its pieces.
     */
    async takeBestPieces(
      question: string,
      notes: readonly RetrievedNote[],
      room: number,
    ): Promise<RetrievedNote[] | null> {
      if (!indexing.isVectorStoreReady()) return null
      const isReadable = createReadableCheck()
      const readable = notes.filter(({ path }) => isReadable(path))
      const vector = indexing.isEmbeddingModelReady() ? await indexing.embedText(question) : null
      const notePaths = readable.map(({ path }) => path)
      const { pieces, waiting } = await indexing.reader.findBestPieces({ question, vector, notePaths, room })
      if (notePaths.slice(0, ALWAYS_READ).some((path) => waiting.includes(path))) return null
      const best = [...new Set(pieces.map(({ path }) => path))]
      if (!best.length) return null
      return best.map((path, at) => {
        const own = pieces.filter((piece) => piece.path === path).toSorted((one, other) => one.place - other.place)
        const note = readable.find((known) => known.path === path)!
        return { ...note, sourceId: `S${at + 1}`, snippet: own.map(({ text }) => text).join('\n[...]\n') }
      })
    },

    /** Gives each note its source id, and an excerpt of its current text that fits the question. */
    async enrichAskBrainNotes(
      question: string,
      notes: readonly RetrievedNote[],
      longestAt?: (at: number) => number,
    ): Promise<RetrievedNote[]> {
      const isReadable = createReadableCheck()
      const shown = notes.filter(({ path }) => isReadable(path))
      return Promise.all(
        shown.map(async (note, at) => {
          const sourceId = `S${at + 1}`
          try {
            const content = wordsOf(note.path, readableText(await readFile(note.path)))
            return { ...note, sourceId, snippet: buildNoteExcerpt(content, note.snippet, question, longestAt?.(at)) }
          } catch (error) {
            console.warn('[main] failed to enrich note for ask-brain', note.path, error)
            return { ...note, sourceId }
          }
        }),
      )
    },
  }
}
