// A large vault in a real window: from the command until all of it is indexed, beside a plain script in the same run, and
// the memory at rest after opening it again. node scripts/bench/large-vault.js [notes]
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { makeVault } from './make-vault.js'
import { plainIndex } from './plain-index.js'
import { benchFolder, memoryOfAll, needDisplay, now, programIn, until, withPage } from './windows.js'

needDisplay()

const [count = 100_000] = process.argv.slice(2).map(Number)
/** The window gives memory back after two minutes without a key. */
const rest = 150_000
const most = { found: 2.5, finished: 4, memory: 300 }

const BARE_TABLES = `
  CREATE TABLE notes (path, title, created, modified, indexed_modified, bucket);
  CREATE VIRTUAL TABLE notes_fts USING fts5(path, title, content, tokenize = 'porter unicode61');
  CREATE TABLE backlinks (source_path, target_name, context, line_number);
  CREATE TABLE tags (id INTEGER PRIMARY KEY, name UNIQUE);
  CREATE TABLE note_tags (note_path, tag_id);
  CREATE TABLE action_items (id, note_path, content_hash, line_number, text, clean_text, created_at, updated_at)`

const folder = benchFolder(`large-${count}`)
// A kept folder has the index of the last run.
rmSync(folder, { recursive: true, force: true })
mkdirSync(folder, { recursive: true })
const program = programIn(folder)
const paths = makeVault(program.vault, count)

const plain = new Database(join(folder, 'plain.db'))
plain.pragma('journal_mode = WAL')
plain.pragma('synchronous = NORMAL')
plain.exec(BARE_TABLES)
const start = now()
plainIndex(plain, paths)
const bare = now() - start
plain.close()

let isWithin = true
function report(what, times, limit) {
  if (times > limit) isWithin = false
  console.log(`  ${what}, ${times.toFixed(2)} times (at most ${limit})`)
}

console.log(`${count.toLocaleString('en')} notes, a plain script takes ${(bare / 1000).toFixed(1)} s`)
await withPage({ ...program, args: [program.vault] }, 1000, async (_page, started) => {
  const database = new Database(join(program.data, 'yorv.db'), { readonly: true })
  const counts = (sql) => database.prepare(`SELECT count(*) FROM ${sql}`).pluck()
  for (const [road, done, limit] of [
    ['all can be searched', counts('notes_fts_content'), most.found],
    ['the index is finished', counts('notes WHERE indexed_modified IS NOT NULL'), most.finished],
  ]) {
    await until(road, () => delay(500).then(() => done.get() >= count), 3_600_000)
    const own = now() - started
    report(`from the command until ${road}: ${(own / 1000).toFixed(1)} s`, own / bare, limit)
  }
  database.close()
})
await withPage(program, rest + count / 10, async (page) => {
  const { main, browser } = await memoryOfAll(page)
  if (main > most.memory) isWithin = false
  console.log(
    `  at rest after opening it again: ${main.toFixed(0)} MB in the main process (at most ${most.memory}), ${browser.toFixed(0)} MB in the browser`,
  )
})
process.exit(isWithin ? 0 : 1)
