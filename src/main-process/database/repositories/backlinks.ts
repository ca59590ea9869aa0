import { readFile } from 'node:fs/promises'
import { type ExtractedWikilink, findMentions, isSearchedForMentions, linkedName, linkMention } from '#shared/markdown'
import type { UnlinkedMention } from '#shared/channels/indexing.ts'
import type { BacklinkRow } from '#shared/database/index.ts'
import { isMarkdownNotePath, withoutNoteSuffix } from '#shared/paths/index.ts'
import { errorText, type IpcResult } from '#shared/result.ts'
import { phraseOf } from '#shared/search/index.ts'
import { readableText } from '../../vault/note-texts/decode-note.ts'
import { rewriteNote } from '../../vault/note-texts/index.ts'
import type { Connection } from '../types.ts'
import { type InsertRow, inTransaction, prepareOnFirstUse } from './prepared.ts'

/** Returns the path of the note that a link's name refers to. */
export type BacklinksPathResolver = (name: string) => string | null | undefined

interface StoredBacklink extends BacklinkRow {
  id: number
  target_path: string | null
}

export type MentionRewrite = IpcResult<{ line: string }>

const MOST_MENTIONS = 100
const COLUMNS = 'source_path, target_name, context, line_number'
const IN_ORDER = 'ORDER BY source_path, line_number'

export interface BacklinksOptions {
  iterateNotes(): Iterable<{ path: string }>
}

export function createBacklinksRepository(connection: Connection, { iterateNotes }: BacklinksOptions) {
  const sql = prepareOnFirstUse(connection)
  let pathResolver: BacklinksPathResolver | null = null

  /**
   * Returns the paths of the notes that contain the words of the name next to each other, or null if the index can't
   * tell.
   */
  function candidatesFor(name: string): ReadonlySet<unknown> | null {
    const phrase = phraseOf(name)
    if (!phrase) return null
    try {
      return new Set(sql('SELECT path FROM notes_fts WHERE notes_fts MATCH ?').pluck().all(phrase))
    } catch (error) {
      console.error('[UnlinkedMentions] FTS pre-filter failed, falling back to full scan:', error)
      return null
    }
  }

  const keyOf = (lineNumber: number | null, name: string) => `${lineNumber} ${name}`

  /** Updates the rows of a note's links. Most saves change no link, and then this writes nothing. */
  const updateBacklinksForNote = inTransaction(
    connection,
    (
      sourcePath: string,
      links: readonly ExtractedWikilink[],
      resolver?: BacklinksPathResolver | null,
      insertNew?: InsertRow,
    ): void => {
      // If a line has two links with the same name, only the later one is stored.
      const wanted = new Map(
        links.map(({ name, context, lineNumber }) => [
          keyOf(lineNumber, name),
          { name, context, lineNumber, target: resolver?.(name) ?? null },
        ]),
      )
      const stored = insertNew ? [] : sql('SELECT * FROM backlinks WHERE source_path = ?').all(sourcePath)
      for (const row of stored as StoredBacklink[]) {
        const key = keyOf(row.line_number, row.target_name)
        const link = wanted.get(key)
        if (link?.context === row.context && link.target === row.target_path) wanted.delete(key)
        else sql('DELETE FROM backlinks WHERE id = ?').run(row.id)
      }
      const insert = sql(`INSERT INTO backlinks
        (source_path, target_path, target_name, context, line_number) VALUES (?, ?, ?, ?, ?)`)
      for (const { name, context, lineNumber, target } of wanted.values()) {
        const write = () => insert.run(sourcePath, target, name, context, lineNumber)
        if (insertNew) insertNew(name, write)
        else write()
      }
    },
  )

  return {
    setBacklinksPathResolver(resolver: BacklinksPathResolver): void {
      pathResolver = resolver
    },
    getBacklinksPathResolver: () => pathResolver,

    updateBacklinksForNote,

    /** Returns the links to the note's path first, then other links by its name. */
    getBacklinksForNote(targetPath: string, noteName: string): BacklinkRow[] {
      const byPath = sql(`SELECT ${COLUMNS} FROM backlinks WHERE target_path = ? ${IN_ORDER}`).all(
        targetPath,
      ) as BacklinkRow[]
      const byName = sql(`SELECT ${COLUMNS} FROM backlinks WHERE LOWER(target_name) = LOWER(?) ${IN_ORDER}`).all(
        linkedName(noteName),
      ) as BacklinkRow[]
      const place = (row: BacklinkRow) => `${row.line_number} ${row.source_path}`
      const known = new Set(byPath.map(place))
      return [...byPath, ...byName.filter((row) => !known.has(place(row)))]
    },

    getAllBacklinks: () =>
      sql('SELECT source_path, target_path, target_name FROM backlinks ORDER BY source_path').all() as {
        source_path: string
        target_path: string | null
        target_name: string
      }[],

    getBacklinkCount: (targetPath: string, noteName: string) =>
      sql(`SELECT MAX(
        (SELECT COUNT(*) FROM backlinks WHERE target_path = ?),
        (SELECT COUNT(*) FROM backlinks WHERE LOWER(target_name) = LOWER(?)))`)
        .pluck()
        .get(targetPath, linkedName(noteName)) as number,

    removeBacklinksForNote(sourcePath: string): void {
      sql('DELETE FROM backlinks WHERE source_path = ?').run(sourcePath)
    },

    /** Finds sentences of other notes that name this note without a link. */
    async findUnlinkedMentions(notePath: string, noteName: string): Promise<UnlinkedMention[]> {
      if (!isSearchedForMentions(noteName)) return []
      const name = withoutNoteSuffix(noteName)
      const candidates = candidatesFor(name)
      // All paths are read before the first file: an open iterator would block every write.
      const paths: string[] = []
      for (const { path } of iterateNotes()) {
        if (path !== notePath && isMarkdownNotePath(path) && (!candidates || candidates.has(path))) paths.push(path)
      }
      const found: UnlinkedMention[] = []
      for (const path of paths) {
        if (found.length >= MOST_MENTIONS) break
        try {
          for (const mention of findMentions(readableText(await readFile(path)), name, MOST_MENTIONS - found.length)) {
            found.push({
              source_path: path,
              target_name: name,
              context: mention.context,
              line_number: mention.lineNumber,
            })
          }
        } catch (error) {
          console.error(`[UnlinkedMentions] Error reading ${path}:`, error)
        }
      }
      return found
    },

    /** Turns the first mention of the name on a line into a link. */
    async rewriteMentionAsWikilink(path: string, lineNumber: number, name: string): Promise<MentionRewrite> {
      let result: MentionRewrite = { success: false, error: '' }
      try {
        await rewriteNote(path, (text) => {
          const linked = linkMention(text, lineNumber, name)
          result = linked.success ? { success: true, line: linked.line } : linked
          return linked.success ? linked.text : null
        })
        return result
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },
  }
}

export type BacklinksRepository = ReturnType<typeof createBacklinksRepository>
