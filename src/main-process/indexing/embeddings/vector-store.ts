import * as sqliteVec from 'sqlite-vec'
import type { Connection } from '../../database/index.ts'
import type { NoteChunk } from './chunk-note.ts'

export type VectorStore = ReturnType<typeof openVectorStore>

const TABLES = `
  CREATE TABLE IF NOT EXISTS note_chunks (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    note_path TEXT NOT NULL,
    chunk_index INTEGER NOT NULL,
    chunk_text TEXT NOT NULL,
    heading TEXT,
    char_offset INTEGER NOT NULL,
    embedding_hash TEXT,
    UNIQUE (note_path, chunk_index),
    FOREIGN KEY (note_path) REFERENCES notes(path) ON DELETE CASCADE
  );
  CREATE INDEX IF NOT EXISTS idx_chunks_note ON note_chunks (note_path);
  CREATE VIRTUAL TABLE IF NOT EXISTS vec_chunks USING vec0(
    chunk_id INTEGER PRIMARY KEY,
    embedding float[384] distance_metric=cosine
  )`

/**
 * However a chunk row goes, by a cascade too, its vector goes with it: left behind, it would take the place of a note
 * among the nearest. Temporary, since connections without the vector extension could not run it.
 */
const REMOVE_VECTOR = `
  CREATE TEMP TRIGGER IF NOT EXISTS remove_vector AFTER DELETE ON main.note_chunks
  BEGIN DELETE FROM vec_chunks WHERE chunk_id = OLD.id; END`

/** Vectors without a chunk are of no use, and the note of a chunk without a vector must be embedded again. */
function dropHalves(connection: Connection): void {
  // Quick even for hundreds of thousands, as no chunk's text need be read.
  const sumOf = (table: string) =>
    connection.prepare(`SELECT count(*) || ':' || total(rowid) FROM ${table}`).pluck().get()
  if (sumOf('note_chunks') === sumOf('vec_chunks_rowids')) return
  connection.exec(`
    DELETE FROM vec_chunks WHERE chunk_id IN
      (SELECT rowid FROM vec_chunks_rowids WHERE rowid NOT IN (SELECT id FROM note_chunks));
    DELETE FROM note_chunks WHERE note_path IN
      (SELECT note_path FROM note_chunks WHERE id NOT IN (SELECT rowid FROM vec_chunks_rowids))`)
}

const bytesOf = (vector: Float32Array) => Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength)

/** Keeps each chunk of a note with its vector. Without the vector extension it stays empty, and nothing else suffers. */
export function openVectorStore(connection: Connection) {
  let ready = false
  try {
    sqliteVec.load(connection)
    connection.exec(TABLES)
    connection.exec(REMOVE_VECTOR)
    ready = true
  } catch (error) {
    console.error('[VectorStore] The vector extension could not be loaded:', error)
  }
  if (ready) {
    try {
      dropHalves(connection)
    } catch (error) {
      console.warn('[vectorStore] failed to inspect chunk/vector counts (fresh tables ok)', error)
    }
  }

  const prepare = () => ({
    hasNote: connection.prepare<[string]>('SELECT 1 FROM notes WHERE path = ?'),
    remove: connection.prepare<[string]>('DELETE FROM note_chunks WHERE note_path = ?'),
    insertChunk: connection.prepare<[string, number, string, string | null, number, string]>(`
      INSERT INTO note_chunks (note_path, chunk_index, chunk_text, heading, char_offset, embedding_hash)
      VALUES (?, ?, ?, ?, ?, ?)`),
    insertVector: connection.prepare<[bigint, Buffer]>('INSERT INTO vec_chunks (chunk_id, embedding) VALUES (?, ?)'),
    hashes: connection
      .prepare<[string], [number, string]>('SELECT chunk_index, embedding_hash FROM note_chunks WHERE note_path = ?')
      .raw(),
    chunks: connection.prepare<[string], { chunk_index: number; chunk_text: string; heading: string | null }>(
      'SELECT chunk_index, chunk_text, heading FROM note_chunks WHERE note_path = ? ORDER BY chunk_index',
    ),
    paths: connection.prepare<[], string>('SELECT DISTINCT note_path FROM note_chunks').pluck(),
    pathCount: connection.prepare<[], number>('SELECT count(DISTINCT note_path) FROM note_chunks').pluck(),
  })
  const sql = ready ? prepare() : null

  const store = connection.transaction(
    (path: string, chunks: readonly NoteChunk[], vectors: readonly Float32Array[]) => {
      if (!sql?.hasNote.get(path)) return
      sql.remove.run(path)
      for (const [at, { chunkIndex, chunkText, heading, charOffset, embeddingHash }] of chunks.entries()) {
        const { lastInsertRowid } = sql.insertChunk.run(path, chunkIndex, chunkText, heading, charOffset, embeddingHash)
        sql.insertVector.run(BigInt(lastInsertRowid), bytesOf(vectors[at]!))
      }
    },
  )

  return {
    isVectorStoreReady: (): boolean => sql !== null,
    /** Replaces what is stored of a note; a note that the index does not know is left out. */
    storeNoteEmbeddings: (path: string, chunks: readonly NoteChunk[], vectors: readonly Float32Array[]): void =>
      store(path, chunks, vectors),
    removeEmbeddings: (path: string): void => void sql?.remove.run(path),
    /** By the index of the chunk. */
    getChunkHashes: (path: string): Map<number, string> => new Map(sql?.hashes.all(path)),
    getNoteChunks(path: string) {
      try {
        return sql?.chunks.all(path) ?? []
      } catch {
        return []
      }
    },
    getEmbeddedNotePaths: (): Set<string> => new Set(sql?.paths.all()),
    getEmbeddingStatus: (totalNotes: number) => ({
      ready: sql !== null,
      totalNotes,
      embeddedNotes: sql?.pathCount.get() ?? 0,
    }),
  }
}
