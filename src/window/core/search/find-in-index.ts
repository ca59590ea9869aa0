import type { FileMatches, FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { fileTrouble } from '#shared/files/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { buildFindPattern, createFindRoom, findInText } from '#shared/search/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { emptyFindResult } from './empty-find-result.ts'
import type { ContentSearchHit } from './search-model.ts'

const TEXTS = 'SELECT c0 AS path, c2 AS text FROM notes_fts_content WHERE c0 IN (SELECT value FROM json_each(?))'

interface Given {
  db(): RuntimeDatabase
  findInFiles(request: FindInFilesRequest): Promise<FindInFilesResult>
  findNotes(query: string, paths: readonly string[]): Promise<ContentSearchHit[]>
}

/** A search that fails because of the disk finds nothing in the files. */
async function searchFiles(request: FindInFilesRequest, findInFiles: Given['findInFiles']): Promise<FindInFilesResult> {
  try {
    return await findInFiles(request)
  } catch (error) {
    const trouble = fileTrouble(error)
    if (trouble === 'other') throw error
    return { ...emptyFindResult(), trouble }
  }
}

/** For notes that can't be read now, the result has the lines that the index knows of them. */
export async function findInFilesOrIndex(request: FindInFilesRequest, given: Given): Promise<FindInFilesResult> {
  const found = await searchFiles(request, given.findInFiles)
  if (!found.trouble) return found
  const known = new Set(found.results.map(({ filePath }) => filePath))
  const hits = await given.findNotes(request.query, request.filePaths)
  const paths = hits.map(({ path }) => path).filter((path) => !known.has(path))
  const texts = await given.db().query<{ path: string; text: string }>(TEXTS, [JSON.stringify(paths)])
  const [pattern, room] = [buildFindPattern(request), createFindRoom()]
  const results: FileMatches[] = [...found.results]
  for (const { path, text } of texts) {
    const matches = findInText(text, pattern, room)
    if (matches.length > 0)
      results.push({ filePath: path, fileName: pathBaseName(path), matchCount: matches.length, matches })
  }
  const totalMatches = results.reduce((total, { matchCount }) => total + matchCount, 0)
  return { ...found, results, totalMatches, totalFiles: results.length }
}
