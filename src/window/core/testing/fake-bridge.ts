import type { AppBridge, FileInfo, RunResult, SqlRow, SqlValue } from '#shared/channels/index.ts'
import type { NoteText } from '#shared/notes/index.ts'
import {
  isAtOrBelow,
  isMarkdownNotePath,
  isNoteLikePath,
  isVaultContentFile,
  noteBaseName,
  pathAfterMove,
  pathBaseName,
  pathDirName,
} from '#shared/paths/index.ts'
import type { ParsedNoteTask } from '#shared/markdown/index.ts'
import type { TaskReconcileResult } from '#shared/tasks/index.ts'
import { buildFindPattern, createFindRoom, findInText } from '#shared/search/index.ts'

/** The real index database, for tests that need more than simple queries. */
interface Index {
  getDb(): {
    prepare(sql: string): {
      reader: boolean
      all(...params: SqlValue[]): unknown[]
      run(...params: SqlValue[]): unknown
    }
    exec(sql: string): unknown
  }
  ingestTaskLinesForNote(notePath: string, tasks: ParsedNoteTask[]): TaskReconcileResult
}

export interface FakeBridge {
  bridge: AppBridge
  /** The vault's files on the disk, by path. */
  files: Map<string, string>
  /** Sends an event, as the main process would. */
  send(member: string, ...payload: unknown[]): void
  /** Writes a file as another program would. */
  writeOutside(path: string, text: string): void
  /** Creates the file as another program would, just before the window creates it. */
  arriveBeforeWrite(path: string, text: string): void
  /** Asks all editors to save the note, as the main process does before it changes one. */
  saveEditors(path: string): Promise<void>
}

export interface FakeVault {
  vaultPath: string | null
  notes: Record<string, string>
  settings?: Record<string, unknown>
  index?: Index
}

/** The main process in memory, for tests and for the page with all components. */
export function createFakeBridge({ vaultPath, notes, settings = {}, index }: FakeVault): FakeBridge {
  const files = new Map(Object.entries(notes).map(([path, text]) => [`${vaultPath}/${path}`, text]))
  const folders = new Set<string>()
  const arriving = new Map<string, string>()
  const preferences = new Map<string, string>(vaultPath ? [['vaultPath', vaultPath]] : [])
  const listeners = new Map<string, Set<(...payload: unknown[]) => void>>()
  const now = new Date()

  const info = (path: string, isDirectory: boolean): FileInfo => ({
    name: pathBaseName(path),
    path,
    isDirectory,
    isSymbolicLink: false,
    modified: now,
    created: now,
    size: files.get(path)?.length ?? 0,
    changeToken: files.get(path) ?? '',
  })
  const allFolders = () => {
    const all = new Set(folders)
    for (const path of files.keys())
      for (let folder = pathDirName(path); vaultPath && folder.length > vaultPath.length; folder = pathDirName(folder))
        all.add(folder)
    return all
  }
  const describeText = (text: string): NoteText => ({ text, version: text, isOwn: true, isUtf8: true })
  const exists = (path: string) => path === vaultPath || files.has(path) || allFolders().has(path)
  function beginWrite(path: string) {
    if (arriving.has(path)) files.set(path, arriving.get(path)!)
    arriving.delete(path)
  }
  function rename(oldPath: string, newPath: string) {
    for (const [path, text] of files)
      if (isAtOrBelow(path, oldPath)) {
        files.delete(path)
        files.set(pathAfterMove(path, oldPath, newPath), text)
      }
    if (folders.delete(oldPath)) folders.add(newPath)
  }
  const refuseTaken = (path: string) => {
    if (exists(path)) throw Object.assign(new Error(`EEXIST: file already exists, '${path}'`), { code: 'EEXIST' })
  }
  const send = (member: string, ...payload: unknown[]) =>
    listeners.get(member)?.forEach((listener) => listener(...payload))

  function search(expression: string, limit: number): SqlRow[] {
    const words = [...expression.matchAll(/"([^"]+)"/g)].map((match) => match[1]!.toLowerCase())
    const rows: SqlRow[] = []
    for (const [path, text] of files) {
      const title = noteBaseName(path)
      const whole = `${title}\n${text}`.toLowerCase()
      if (!words.some((word) => whole.includes(word))) continue
      const at = Math.max(0, text.toLowerCase().indexOf(words[0]!) - 30)
      const pattern = new RegExp(words.map((word) => word.replace(/[^\p{L}\p{N}]/gu, '.')).join('|'), 'giu')
      const snippet = (at ? '…' : '') + text.slice(at, at + 130).replace(pattern, '\u0001$&\u0001') + '…'
      rows.push({ path, title, snippet, rank: -1 })
    }
    return rows.slice(0, limit)
  }

  const asksDatabase = (sql: string, params: SqlValue[] = []): SqlRow[] => {
    const statement = index!.getDb().prepare(sql)
    if (statement.reader) return statement.all(...params) as SqlRow[]
    statement.run(...params)
    return []
  }
  const database: Partial<AppBridge> = {
    runtimeDbQuery: async (sql, params) => asksDatabase(sql, params),
    runtimeDbRun: async (sql, params = []) =>
      index!
        .getDb()
        .prepare(sql)
        .run(...params) as RunResult,
    runtimeDbExecute: async (sql) => void index!.getDb().exec(sql),
    reconcileNoteTasks: async (notePath, tasks) => index!.ingestTaskLinesForNote(notePath, tasks),
    runtimeDbBatch: async (statements) => {
      const engine = index!.getDb()
      engine.exec('SAVEPOINT batch')
      try {
        const answers = statements.map(({ kind, sql, params = [] }) => {
          if (kind === 'query') return asksDatabase(sql, params)
          if (kind === 'execute') return (engine.exec(sql), null)
          return engine.prepare(sql).run(...params) as RunResult
        })
        engine.exec('RELEASE batch')
        return answers
      } catch (error) {
        engine.exec('ROLLBACK TO batch; RELEASE batch')
        throw error
      }
    },
  }

  const members: Partial<AppBridge> = {
    runtimeFsReadFile: async (path) => {
      const text = files.get(path)
      if (text === undefined) throw new Error(`ENOENT: no such file or directory, open '${path}'`)
      return text
    },
    runtimeFsReadFiles: async (paths) => paths.map((path) => files.get(path) ?? null),
    runtimeFsWriteFile: async (path, text) => {
      beginWrite(path)
      if (isNoteLikePath(path)) refuseTaken(path)
      files.set(path, text)
    },
    runtimeFsExists: async (path) => exists(path),
    isDiskAway: async () => false,
    runtimeFsIsSameFile: async (path, other) => path === other,
    runtimeFsMkdir: async (path) => void folders.add(path),
    runtimeFsScanDir: async () => [
      ...[...allFolders()].map((path) => info(path, true)),
      ...[...files.keys()].map((path) => info(path, false)),
    ],
    runtimeFsStat: async (path) => {
      if (!exists(path)) throw new Error(`ENOENT: no such file or directory, lstat '${path}'`)
      return info(path, !files.has(path))
    },
    runtimeFsReaddir: async (folder) => [
      ...[...allFolders()].filter((path) => pathDirName(path) === folder).map((path) => info(path, true)),
      ...[...files.keys()].filter((path) => pathDirName(path) === folder).map((path) => info(path, false)),
    ],
    runtimeFsCopyFile: async (source, target) => {
      beginWrite(target)
      refuseTaken(target)
      files.set(target, files.get(source)!)
    },
    runtimeFsDeleteFile: async (path) => void (await members.deleteFile!(path)),
    readNoteText: async (path, { known, settled } = {}) => {
      if (settled) await fake.saveEditors(path)
      const text = files.get(path)
      return text === undefined || text === known ? null : describeText(text)
    },
    writeNoteText: async (path, text, { expected }) => {
      beginWrite(path)
      const current = files.get(path)
      if (current !== (expected ?? undefined)) return { current: current === undefined ? null : describeText(current) }
      files.set(path, text)
      send('onNoteWritten', { path, version: text })
      return { version: text }
    },
    runtimeTaskMutation: async ({ path, content, expected }) => {
      const answer = await members.writeNoteText!(path, content, { expected })
      return 'version' in answer
        ? { written: true, version: answer.version }
        : { written: false, current: answer.current && answer.current.text }
    },
    runtimeFsRename: async (oldPath, newPath) => rename(oldPath, newPath),
    moveFiles: async (paths, folder) =>
      paths.map((path) => {
        const newPath = `${folder}/${pathBaseName(path)}`
        if (exists(newPath)) return { success: false, error: 'A file with that name already exists' }
        rename(path, newPath)
        return { success: true, newPath }
      }),
    deleteFile: async (gone) => {
      for (const path of files.keys()) if (isAtOrBelow(path, gone)) files.delete(path)
      folders.delete(gone)
      return { success: true }
    },
    runtimeDbQuery: async (sql: string, params: SqlValue[] = []): Promise<SqlRow[]> => {
      if (sql.includes('notes_fts')) return search(String(params[0]), Number(params[1]))
      if (!sql.includes('FROM preferences')) return []
      return params.flatMap((key) =>
        preferences.has(String(key)) ? [{ key, value: preferences.get(String(key))! }] : [],
      )
    },
    runtimeDbRun: async (_sql, params = []) => {
      preferences.set(String(params[0]), String(params[1]))
      return { changes: 1, lastInsertRowid: 1 }
    },
    indexNoteContent: async () => true,
    indexNotes: async () => true,
    prepareSearch: async () => {},
    semanticSearch: async () => [],
    otherSpellings: async () => ({}),
    findInFiles: async (request) => {
      const room = createFindRoom()
      const paths = request.pathList === undefined ? request.filePaths : [...files.keys()].filter(isMarkdownNotePath)
      const results = paths.flatMap((filePath) => {
        const matches = findInText(files.get(filePath) ?? '', buildFindPattern(request), room)
        return matches.length
          ? [{ filePath, fileName: pathBaseName(filePath), matchCount: matches.length, matches }]
          : []
      })
      const totalMatches = results.reduce((total, { matchCount }) => total + matchCount, 0)
      return { results, totalMatches, totalFiles: results.length, searchTime: 0, wasCancelled: false }
    },
    addFindInFilesPaths: async () => {},
    cancelFindInFiles: async () => {},
    refreshNoteRecords: async () => {},
    selectFolder: async () => vaultPath,
    startWatching: async () => true,
    stopWatching: async () => {},
    scanVault: async () => [
      ...[...allFolders()].map((path) => info(path, true)),
      ...[...files.keys()].filter(isVaultContentFile).map((path) => info(path, false)),
    ],
    pathExists: async (path) => path === vaultPath || allFolders().has(path),
    openExternal: async () => true,
    listSystemFonts: async () => ({ ok: true, fonts: ['DejaVu Sans', 'Liberation Mono', 'Liberation Serif'] }),
    listVaultFolders: async (root) => ({
      success: true,
      folders: [...allFolders()].map((path) => path.slice(root.length + 1)),
    }),
    loadSettings: async () => settings,
    saveSettings: async (next) => (Object.assign(settings, next), true),
    clipboardWriteText: async () => true as const,
    markMarkdownFileOpenReady: () => {},
    endAIRequest: () => {},
    markDrawingQuestions: () => {},
    ...(index && database),
  }

  const bridge = new Proxy(members, {
    get(target, name: string) {
      if (name in target) return target[name as keyof AppBridge]
      if (!/^on[A-Z]/.test(name)) return async () => Promise.reject(new Error(`No handler registered for ${name}`))
      return (listener: (...payload: unknown[]) => void) => {
        const all = listeners.get(name) ?? new Set()
        listeners.set(name, all.add(listener))
        return () => all.delete(listener)
      }
    },
  }) as AppBridge

  const fake: FakeBridge = {
    bridge,
    files,
    send,
    saveEditors: async () => {},
    arriveBeforeWrite: (path, text) => void arriving.set(path, text),
    writeOutside(path, text) {
      const known = files.has(path)
      files.set(path, text)
      send(known ? 'onFileChanged' : 'onFileAdded', info(path, false))
    },
  }
  return fake
}
