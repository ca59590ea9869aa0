// Measures the program on large vaults. Machines differ, so the same run also measures a plain script that does only
// the unavoidable work. node scripts/bench/vault.js [notes…]
import assert from 'node:assert/strict'
import {
  appendFileSync,
  closeSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { LLMock } from '@copilotkit/aimock'
import Database from 'better-sqlite3'
import { makeVault, WORDS } from './make-vault.js'
import { plainIndex } from './plain-index.js'
import { load, startProgram } from './program.js'

const folder = mkdtempSync(join(tmpdir(), 'yorv-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
process.on('SIGINT', () => process.exit(1))

const { startFileWatchReaction } = await load('/src/window/core/vault/file-watch-reaction.ts')
const { vaultFileEvents } = await load('/src/window/core/vault/vault-file-events.ts')
globalThis.window = { appBridge: {} }
const { createBacklinksService } = await load('/src/window/editor/panels/backlinks-service.ts')
const { editorPanelsStore } = await load('/src/window/core/workspace/index.ts')
const { SearchModel } = await load('/src/window/core/search/search-model.ts')
const { searchNotes } = await load('/src/main-process/database/repositories/search-notes.ts')
const { tagModel } = await load('/src/window/core/tags/tag-model.ts')
const { taskRepository } = await load('/src/window/core/tasks/task-repository.ts')
/** A model that answers every question at once. */
const model = new LLMock({ port: 0, latency: 0 })
model.onMessage(/./, { content: 'In May [S1].' })
await model.start()
let failed = false

const at = (times, share) => times.toSorted((a, b) => a - b)[Math.floor((times.length - 1) * share)]
const shown = (ms) => (ms < 10 ? ms.toFixed(2) : Math.round(ms)) + ' ms'

function report(road, own, plain, most) {
  const times = own / plain
  if (times > most) failed = true
  console.log(
    `  ${road}: ${shown(own)}, plain ${shown(plain)}: ${times.toFixed(2)} times (at most ${most})${times > most ? ' TOO SLOW' : ''}`,
  )
}

async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/**
 * Program and script take turns, so that neither has the quieter moments. The first round also includes the start of
 * workers.
 */
async function reportRounds(road, own, plain, most) {
  const times = { own: [], plain: [] }
  for (let round = 0; round < 7; round++) {
    times.own.push(await timed(own))
    times.plain.push(await timed(plain))
  }
  report(`${road} (the first time ${shown(times.own[0])})`, at(times.own, 0.5), at(times.plain, 0.5), most)
}

async function reportBlocks(program, during) {
  const blocks = await program.blocks()
  const [most, longest] = [at(blocks, 0.99) ?? 0, Math.max(0, ...blocks)]
  if (most > 50 || longest > 200) failed = true
  console.log(
    `  main process during ${during}: 99 in 100 blocks under ${shown(most)} (50), longest ${shown(longest)} (200)`,
  )
}

function plainListing(root) {
  let size = 0
  for (const entry of readdirSync(root, { withFileTypes: true })) {
    const path = join(root, entry.name)
    size += entry.isDirectory() ? plainListing(path) : statSync(path).size
  }
  return size
}

function plainSave(database, path, content) {
  const temporary = join(dirname(path), '.saving')
  const file = openSync(temporary, 'w')
  writeSync(file, content)
  fsyncSync(file)
  closeSync(file)
  renameSync(temporary, path)
  database.transaction(() => {
    const row = database.prepare('SELECT id FROM notes_fts_content WHERE c0 = ?').pluck().get(path)
    database.prepare('DELETE FROM notes_fts WHERE rowid = ?').run(row)
    database.prepare('DELETE FROM notes WHERE path = ?').run(path)
    database.prepare('DELETE FROM backlinks WHERE source_path = ?').run(path)
    for (const table of ['note_tags', 'action_items'])
      database.prepare(`DELETE FROM ${table} WHERE note_path = ?`).run(path)
    plainIndex(database, [path])
  })()
}

/** What a window does when it opens a vault, until its notes are indexed and its files are watched. */
async function openVault(program, vault, count) {
  const complete = program.next('indexing-complete')
  let stale = 0
  let listed = []
  const send =
    (channel) =>
    (...args) =>
      program.request(channel, ...args)
  const watching = new Promise((resolve) => {
    globalThis.window = {
      appBridge: {
        scanVault: send('scan-vault'),
        runtimeDbQuery: send('runtime:db:query'),
        refreshNoteRecords: send('runtime:notes:refresh'),
        indexNotes: (notes) => ((stale += notes.length), program.request('index-notes', notes)),
        startWatching: async (path) => resolve(await program.request('start-watching', path)),
        stopWatching: async () => {},
      },
    }
  })
  const ignore = () => () => {}
  const stop = startFileWatchReaction(vault, {
    events: vaultFileEvents,
    notes: { replaceNotes: (records) => (listed = records) },
    getNotes: () => [],
    isAutoActivating: () => false,
    refreshBus: { subscribe: ignore },
    noteMoveEvents: { subscribe: ignore },
    reloadTasks: ignore,
    followBoards: ignore,
    refreshTags: ignore,
    showError: (message) => console.error(message),
  })
  assert.ok(await watching, 'The vault is not watched')
  assert.equal(listed.length, count + Math.ceil(count / 100), 'Notes or folders are missing')
  if (stale > 0) await complete
  stop()
}

/** Waits for the suggested tags, which the program stores last. */
async function untilQuiet(program) {
  const unfinished = 'SELECT 1 FROM notes WHERE indexed_modified IS NULL LIMIT 1'
  while ((await program.request('runtime:db:query', unfinished, [])).length > 0) await delay(500)
}

/** Not every machine can download the model for search by meaning, so this search runs without one. */
async function reportQuestions(program, plain) {
  const settings = await program.request('load-settings')
  const service = { 'ai.provider': 'ollama', 'ai.ollama.url': model.url, 'ai.ollama.model': 'bench' }
  await program.request('save-settings', { ...settings, ...service })
  const times = { own: [], plain: [] }
  for (let round = 0; round < 40; round++) {
    const question = `What did I say of ${WORDS[(round * 97) % 2000]} and ${WORDS[(round * 31) % 5000]}?`
    times.own.push(
      await timed(async () => {
        const { answer } = await program.request('ask-brain-stream', question, null, [], 'bench')
        assert.equal(answer, 'In May [S1].')
      }),
    )
    times.plain.push(
      await timed(async () => {
        const notes = searchNotes(plain, question, 10)
        const messages = [{ role: 'user', content: JSON.stringify(notes) + question }]
        const body = JSON.stringify({ model: 'bench', stream: true, messages })
        await (await fetch(`${model.url}/api/chat`, { method: 'POST', body })).text()
      }),
    )
  }
  report('a question to Ask Brain', at(times.own, 0.5), at(times.plain, 0.5), 2)
}

async function bench(count) {
  console.log(`${count.toLocaleString('en')} notes`)
  const vault = join(folder, `vault-${count}`)
  const home = join(folder, `home-${count}`)
  const paths = makeVault(vault, count)

  let program = await startProgram(home)
  await program.request('runtime:store-vault-path', vault)
  // The migration would change the files, once in the life of an index.
  const migrated = "INSERT OR REPLACE INTO preferences VALUES ('tasksMigrationV2Done', 'true')"
  await program.request('runtime:db:run', migrated, [])
  const databaseFile = join(home, 'Yorv', 'yorv.db')
  const plainFile = join(folder, `plain-${count}.db`)
  // The plain script writes into an empty index with the same tables.
  const empty = new Database(databaseFile, { readonly: true })
  await empty.backup(plainFile)
  empty.close()
  const plain = new Database(plainFile)
  plain.pragma('journal_mode = WAL')
  plain.pragma('synchronous = NORMAL')

  await program.blocks()
  const own = await timed(() => openVault(program, vault, count))
  await reportBlocks(program, 'the first index')
  report('first index', own, await timed(() => plainIndex(plain, paths)), 2)

  await untilQuiet(program)
  await program.stop()
  program = await startProgram(home)
  await program.blocks()
  await reportRounds(
    'opening it again',
    () => openVault(program, vault, count),
    () => plainListing(vault),
    3,
  )
  await reportBlocks(program, 'opening')

  const searches = { own: [], plain: [] }
  const page = { query: (sql, params) => program.request('runtime:db:query', sql, params) }
  const bare = { query: async (sql, params) => plain.prepare(sql).all(...params) }
  for (let round = 0; round < 200; round++) {
    const words = `${WORDS[(round * 97) % 2000]} ${WORDS[(round * 31) % 5000].slice(0, 4)}`
    // Program and script take turns, so that neither has the quieter moments.
    searches.own.push(await timed(() => SearchModel.searchContent(page, words)))
    searches.plain.push(await timed(() => SearchModel.searchContent(bare, words)))
  }
  report('search, median', at(searches.own, 0.5), at(searches.plain, 0.5), 2)
  report('search, 99 in 100', at(searches.own, 0.99), at(searches.plain, 0.99), 2)
  await reportBlocks(program, 'searches')

  await reportQuestions(program, plain)
  await reportBlocks(program, 'questions')

  // Looks for mentions of notes named by words of the vault, from common to rare.
  window.appBridge = { findUnlinkedMentions: (search) => program.request('find-unlinked-mentions', search) }
  const references = createBacklinksService({ db: page })
  const switches = { own: [], plain: [] }
  for (let round = 0; round < 60; round++) {
    const [path, name] = [paths[round], WORDS[round * 100]]
    switches.own.push(await timed(() => references.loadForNote(path, `${name}.md`)))
    assert.ok(editorPanelsStore.getState().backlinksPanel.unlinkedMentions.length, `${name} is not mentioned`)
    // The same queries, without the search in the texts.
    switches.plain.push(
      await timed(() =>
        Promise.all([
          page.query('SELECT * FROM backlinks WHERE target_path = ?', [path]),
          page.query('SELECT * FROM backlinks WHERE LOWER(target_name) = ?', [name]),
          // Links may also write the note's folder or a heading.
          page.query('SELECT DISTINCT target_name FROM backlinks WHERE target_name LIKE ?', [`%${name}%`]),
          page.query('SELECT path, content FROM notes_fts WHERE notes_fts MATCH ? LIMIT 100', [`content : ${name}`]),
        ]),
      ),
    )
  }
  report('backlinks and mentions of a note, median', at(switches.own, 0.5), at(switches.plain, 0.5), 3)
  report('backlinks and mentions of a note, 99 in 100', at(switches.own, 0.99), at(switches.plain, 0.99), 3)
  await reportBlocks(program, 'backlinks and mentions')

  // A window asks these queries after it has opened a vault, and again while notes are saved.
  for (let round = 0; round < 5; round++) {
    const [tags] = await Promise.all([tagModel.allManual(page), tagModel.allAutoTags(page)])
    await tagModel.notePathsForManualTag(page, tags.at(-1).name)
    await tagModel.notePathsForAutoTag(page, tags.at(-1).name)
    await taskRepository.query(page, { status: ['open'], limit: 200 })
  }
  await reportBlocks(program, 'lists of tags and tasks')

  const saves = { own: [], plain: [] }
  for (let round = 0; round < 100; round++) {
    const path = paths[(round * 7919) % count]
    const content = `${readFileSync(path, 'utf8')}\nmore ${round}`
    // Users pause between saves, and the first query after a pause takes longer. So both measurements begin with a
    // pause.
    await delay(50)
    saves.own.push(
      await timed(async () => {
        const complete = program.next('indexing-complete')
        await program.request('write-file', path, content)
        await program.request('index-note-content', path, basename(path, '.md'), '')
        await complete
      }),
    )
    await delay(50)
    saves.plain.push(await timed(() => plainSave(plain, path, content)))
  }
  report('saving a note, until it can be searched', at(saves.own, 0.5), at(saves.plain, 0.5), 3)
  await reportBlocks(program, 'saves')

  appendFileSync(paths.at(-1), '\nThe very last words')
  const question = { query: 'very last words', useRegex: false, caseSensitive: false, filePaths: paths }
  const find = async () => assert.equal((await program.request('find-in-files', question)).totalMatches, 1)
  await reportRounds('find in files', find, () => paths.forEach((path) => readFileSync(path, 'utf8')), 1.5)
  await reportBlocks(program, 'find in files')

  await program.stop()
  plain.close()
  return at(saves.own, 0.5)
}

const sizes = process.argv.slice(2).map(Number)
const saves = []
for (const count of sizes.length ? sizes : [10_000, 100_000]) saves.push(await bench(count))
if (saves.length > 1) {
  // The two measurements lie minutes apart, and the speed of a machine varies by this much.
  const [growth, most] = [saves.at(-1) / saves[0], 1.3]
  if (growth > most) failed = true
  console.log(`Saving in the last vault takes ${growth.toFixed(2)} times as long as in the first (at most ${most})`)
}
process.exit(failed ? 1 : 0)
