import { LONG_READ } from '#shared/database/index.ts'
import { isNoteLikePath, stripLockedSuffix } from '#shared/paths/index.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { replaceNoteText, writeNoteText } from '../vault/note-texts/index.ts'
import { copyWithoutReplacing } from '../vault/notes/copy-without-replacing.ts'
import { endTurns, keepProtection, withProtectedTexts } from '../vault/protection/index.ts'
import { giveMemoryBack, shortenLog, writeFileAnewIfWanted } from '../database/index.ts'
import type { Context } from './context.ts'
import { assertPageScript, assertPageStatement } from './page-statements.ts'
import { logForeignKeyFailure } from './foreign-keys.ts'
import { followMovesOnMaps } from './moved-on-maps.ts'
import { registerNotesRefresh } from './notes-refresh.ts'
import { followMove, renameInVault } from './rename.ts'
import { registerNoteTexts } from './note-texts.ts'
import { registerTaskMutationHandler } from './task-mutation.ts'
import { finishRenames } from './unfinished-renames.ts'
import { registerVaultFileHandlers } from './vault-files/index.ts'

/** Runs the SQL and the file operations that the window's data layer sends. */
export function registerRuntimeBridge(context: Context) {
  // Interrupted renames have to be finished before any window reads the rows.
  finishRenames(context.index, (from, to) => followMove(context, from, to)).catch((error) =>
    console.error('[files] an interrupted rename could not be finished:', error),
  )
  registerNoteTexts(context)
  void followMovesOnMaps(context)
  registerTaskMutationHandler(context)
  registerNotesRefresh(context)
  registerDatabaseChannels(context)
  registerFileChannels(context)
  const vaultFiles = registerVaultFileHandlers(context)
  const sealBeforeLeaving = () => followMovesOnMaps(context).then(vaultFiles.sealBeforeLeaving)

  const { channels, pages } = context
  channels.handle('runtime:broadcast-task-changed', (page, ...tasks) => {
    for (const task of tasks) pages.broadcastExcept(page, 'task-changed', { task })
  })
  channels.handle('runtime:broadcast-task-removed', (page, ...ids) => {
    for (const id of ids) pages.broadcastExcept(page, 'task-removed', { id })
  })
  channels.handle('runtime:broadcast-scratchpad-changed', (page) => pages.broadcastExcept(page, 'scratchpad-changed'))
  channels.handle('runtime:broadcast-inbox-captures-changed', (page) =>
    pages.broadcastExcept(page, 'inbox-captures-changed'),
  )
  return {
    sealBeforeLeaving,
    stop: { 'unlocked folders': () => sealBeforeLeaving().then(endTurns) },
  }
}

const SEARCH = /^\s*SELECT\b.*\bnotes_fts\s+MATCH\b/is

function registerDatabaseChannels({ channels, getDb, index, indexing }: Context) {
  // A search may take seconds, and would block all other queries, so it runs in a worker.
  channels.handle('runtime:db:query', async (_page, sql, params) => {
    assertPageStatement(sql)
    if (SEARCH.test(sql)) return indexing.reader.query(sql, params)
    if (!sql.startsWith(LONG_READ)) return getDb().query(sql, params)
    // Waits in the queue, so that earlier writes are committed.
    await getDb().query('SELECT 1')
    return indexing.longRead(sql, params)
  })

  channels.handle('runtime:tidy-index', async () => {
    await writeFileAnewIfWanted(index.getDb())
    await shortenLog(index.getDb())
    await giveMemoryBack(index.getDb())
  })

  channels.handle('runtime:db:run', async (_page, sql, params) => {
    assertPageStatement(sql)
    try {
      return await getDb().run(sql, params)
    } catch (error) {
      logForeignKeyFailure(error, 'runtime:db:run', sql, params)
      throw error
    }
  })

  channels.handle('runtime:db:execute', (_page, sql) => {
    assertPageScript(index.getDb(), sql)
    return getDb().execute(sql)
  })

  channels.handle('runtime:db:batch', (_page, items) =>
    getDb().transaction(async (scope) => {
      const results = []
      for (const { kind, sql, params } of items) {
        if (kind === 'execute') assertPageScript(index.getDb(), sql)
        else assertPageStatement(sql)
        if (kind === 'query') results.push(await scope.query(sql, params))
        else if (kind === 'execute') results.push((await scope.execute(sql), null))
        else {
          try {
            results.push(await scope.run(sql, params))
          } catch (error) {
            logForeignKeyFailure(error, 'runtime:db:batch', sql, params)
            throw error
          }
        }
      }
      return results
    }),
  )
}

function registerFileChannels(context: Context) {
  const { channels, pages, assertInsideVault, protection } = context
  const plain = createLockedFileApi()
  const files = withProtectedTexts(plain, protection)

  channels.handle('runtime:fs:read-file', (_page, path) => {
    assertInsideVault(path)
    return files.readFile(path)
  })
  channels.handle('runtime:fs:read-files', (_page, paths) => {
    for (const path of paths) assertInsideVault(path)
    return Promise.all(paths.map((path) => files.readFile(path).catch(() => null)))
  })
  channels.handle('runtime:fs:write-file', async (_page, path, text) => {
    assertInsideVault(path)
    if (!isNoteLikePath(stripLockedSuffix(path))) return void (await replaceNoteText(path, text))
    // Only a caller who has read the existing note may change it.
    if ('version' in (await writeNoteText(path, text, { expected: null }))) return
    throw Object.assign(new Error(`EEXIST: the note exists already, open '${path}'`), { code: 'EEXIST' })
  })
  channels.handle('runtime:fs:delete-file', async (_page, path) => {
    assertInsideVault(path)
    await keepProtection([path], () => files.deleteFile(path))
    protection.forgetProtectedKeysUnder(path)
  })
  channels.handle('runtime:fs:rename', async (page, oldPath, newPath) => {
    assertInsideVault(oldPath)
    assertInsideVault(newPath)
    const renamed = await keepProtection([oldPath, newPath], () => renameInVault(context, plain, oldPath, newPath))
    // The page that asked gets its response first, and by now may have a new note at the old path.
    setImmediate(() => {
      pages.broadcastExcept(page, 'file-renamed', renamed)
      page.send('file-renamed', { ...renamed, isAnswer: true })
    })
  })
  channels.handle('runtime:fs:mkdir', (_page, path) => {
    assertInsideVault(path)
    return files.mkdir(path)
  })
  channels.handle('runtime:fs:exists', (_page, path) => {
    assertInsideVault(path)
    return files.exists(path)
  })
  channels.handle('runtime:fs:is-same-file', (_page, path, other) => {
    assertInsideVault(path)
    assertInsideVault(other)
    return files.isSameFile!(path, other)
  })
  channels.handle('runtime:fs:stat', (_page, path) => {
    assertInsideVault(path)
    return files.stat(path)
  })
  channels.handle('runtime:fs:readdir', (_page, path) => {
    assertInsideVault(path)
    return files.readdir(path)
  })
  channels.handle('runtime:fs:copy-file', (_page, source, target) => {
    assertInsideVault(source)
    assertInsideVault(target)
    return copyWithoutReplacing(files, source, target)
  })
  channels.handle('runtime:fs:scan-dir', (_page, root, skippedNames) => {
    assertInsideVault(root)
    return files.scanDir(root, skippedNames)
  })
}
