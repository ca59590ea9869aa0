import { normalizeUrl } from '#shared/urls/index.ts'
import { wantWordsErased } from './erase-words.ts'
import type { Connection } from './types.ts'
import { wantFileWrittenAnew } from './write-file-anew.ts'

// What the user copies or captures becomes a card of the inbox, and what the user jots down stays in the scratchpad, also
// when it is a note by now. When this note is encrypted, its words may not stand there any more. All else stays.

/** Blanks, line breaks and marks may change on the way from a note to a card. */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, '')

const BLOCK = 10
/** Shorter texts may stand in a note by chance. Wherever a longer one stands, it covers a whole block of the note. */
const FEWEST_LETTERS = 2 * BLOCK

/** There may be thousands of notes and of copies, so most copies are ruled out by the blocks. */
function createCopyCheck(texts: readonly string[]): (copy: string) => boolean {
  const noteLetters = texts.map(lettersOf)
  const blocks = new Set<string>()
  for (const letters of noteLetters)
    for (let from = 0; from < letters.length; from += BLOCK) blocks.add(letters.slice(from, from + BLOCK))
  return (copy) => {
    const letters = lettersOf(copy)
    if (letters.length < FEWEST_LETTERS) return false
    let from = 0
    while (from < BLOCK && !blocks.has(letters.slice(from, from + BLOCK))) from++
    return from < BLOCK && noteLetters.some((note) => note.includes(letters))
  }
}

/** What follows an address may belong to it, to the sentence or to the link. */
const ADDRESSES = [/https?:\/\/[^\s<>"[\]]+/gi, /https?:\/\/[^\s<>"[\]]*[\p{L}\p{N}/]/giu]

function findCopies(connection: Connection, texts: readonly string[]): string[] {
  const isCopy = createCopyCheck(texts)
  const copies = connection.prepare<[], { id: string; raw_input: string }>(
    "SELECT id, raw_input FROM inbox_captures WHERE kind IN ('text', 'code')",
  )
  const found: string[] = []
  for (const { id, raw_input: text } of copies.iterate()) if (isCopy(text)) found.push(id)
  const links = connection.prepare<[string], string>(
    'SELECT id FROM inbox_captures WHERE canonical_id IN (SELECT value FROM json_each(?))',
  )
  const addresses = texts.flatMap((text) => ADDRESSES.flatMap((pattern) => text.match(pattern) ?? []))
  return [...found, ...links.pluck().all(JSON.stringify([...new Set(addresses.map(normalizeUrl))]))]
}

/** Deletes these captures, and those whose words all stand in the texts. Returns whether there were any. */
export function forgetCaptures(connection: Connection, texts: readonly string[], given: readonly string[] = []) {
  const ids = JSON.stringify([...given, ...findCopies(connection, texts)])
  const deleteRows = (table: string, column: string) =>
    connection.prepare(`DELETE FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?))`).run(ids).changes
  deleteRows('inbox_capture_blobs', 'capture_id')
  if (deleteRows('inbox_captures', 'id') === 0) return false
  wantWordsErased(connection)
  wantFileWrittenAnew(connection)
  // The other devices have them, too.
  connection
    .prepare(
      `INSERT INTO state_sync_queue (vault_id, entity_key, queued_at, attempts)
      SELECT vault_id, 'inbox_capture:' || value, ?, 0 FROM state_sync_cursor, json_each(?) WHERE TRUE
      ON CONFLICT (vault_id, entity_key) DO UPDATE SET queued_at = max(excluded.queued_at, queued_at + 1), attempts = 0`,
    )
    .run(Date.now(), ids)
  return true
}

/**
 * Deletes the cards and jots from which protected notes came, and the cards with words of theirs. `isProtected` returns the
 * condition for a column of paths. Returns whether there were any.
 */
export function forgetOrigins(
  connection: Connection,
  isProtected: (column: string) => string,
  texts: readonly string[] = [],
): boolean {
  const captures = connection.prepare<[], string>(
    `SELECT id FROM inbox_captures WHERE ${isProtected('note_path')} OR ${isProtected('promoted_note_path')}`,
  )
  const haveCardsGone = forgetCaptures(connection, texts, captures.pluck().all())
  const jots = connection.prepare(`DELETE FROM scratchpad_entries WHERE ${isProtected('promoted_to')}`).run().changes
  return haveCardsGone || jots > 0
}
