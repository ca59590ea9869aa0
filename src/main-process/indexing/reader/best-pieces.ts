import { matchInChunks } from '#shared/search/index.ts'
import type { Connection } from '../../database/index.ts'
import { otherSpellings } from '../../database/repositories/other-spellings.ts'
import { scoresOf } from './scores-of.ts'

/** A chunk of a note, as the index has it. */
interface NotePiece {
  id: number
  path: string
  /** Its place in the note. */
  place: number
  text: string
}

export interface PieceSearch {
  question: string
  /** Null while there is no model to compare meanings. */
  vector: Float32Array | null
  notePaths: readonly string[]
  /** In letters, of all pieces together. */
  room: number
}

const PIECES = `
  SELECT id, note_path AS path, chunk_index AS place, chunk_text AS text FROM note_chunks
  WHERE note_path IN (SELECT value FROM json_each(?)) AND note_path NOT IN (SELECT note_path FROM outdated_chunks)`
const AMONG = 'IN (SELECT value FROM json_each(?))'
const BY_WORDS = `
  SELECT rowid FROM note_chunks_fts WHERE note_chunks_fts MATCH ? AND +rowid ${AMONG} ORDER BY bm25(note_chunks_fts)`
const BY_MEANING = `
  SELECT chunk_id FROM vec_chunks WHERE embedding MATCH ? AND k = ? AND chunk_id ${AMONG} ORDER BY distance`
const MOST_RANKED = 100

export interface BestPieces {
  /** Those that fit the question best by words and meaning, the best first. */
  pieces: NotePiece[]
  /** Notes whose pieces are missing or older than their text. */
  waiting: string[]
}

/** For a model on the user's own machine, which would take minutes to read whole notes. */
export function findBestPieces(connection: Connection, { question, vector, notePaths, room }: PieceSearch): BestPieces {
  const pieces = connection.prepare<[string], NotePiece>(PIECES).all(JSON.stringify(notePaths))
  const ids = JSON.stringify(pieces.map(({ id }) => id))
  const expression = matchInChunks(question, otherSpellings(connection, question))
  const rank = (sql: string, ...params: unknown[]) =>
    connection
      .prepare<unknown[], number>(sql)
      .pluck()
      .all(...params)
  const scores = scoresOf<number>(
    expression ? rank(BY_WORDS, expression, ids) : [],
    vector && pieces.length
      ? rank(BY_MEANING, Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength), MOST_RANKED, ids)
      : [],
  )
  const scoreOf = ({ id }: NotePiece) => scores.get(id) ?? 0
  let left = room
  const best: NotePiece[] = []
  for (const piece of pieces.toSorted((one, other) => scoreOf(other) - scoreOf(one))) {
    left -= piece.text.length
    if (scoreOf(piece) === 0 || (left < 0 && best.length > 0)) break
    best.push(piece)
  }
  const known = new Set(pieces.map(({ path }) => path))
  return { pieces: best, waiting: notePaths.filter((path) => !known.has(path)) }
}
