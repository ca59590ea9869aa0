import type { AppBridge, FileInfo, SqlRow, SqlValue } from '#shared/channels/index.ts'
import { pathBaseName, pathDirName } from '#shared/paths/index.ts'

export interface FakeBridge {
  bridge: AppBridge
  /** The vault's files by path, as they are on the disk. */
  files: Map<string, string>
  /** Sends an event as the main process would. */
  send(member: string, ...payload: unknown[]): void
  /** Another program writes a file. */
  writeOutside(path: string, text: string): void
}

export interface FakeVault {
  vaultPath: string | null
  notes: Record<string, string>
  settings?: Record<string, unknown>
}

/** The main process in memory, for tests and for the page that shows the parts. */
export function createFakeBridge({ vaultPath, notes, settings = {} }: FakeVault): FakeBridge {
  const files = new Map(Object.entries(notes).map(([path, text]) => [`${vaultPath}/${path}`, text]))
  const folders = new Set<string>()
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
    changeToken: '',
  })
  const allFolders = () => {
    const all = new Set(folders)
    for (const path of files.keys())
      for (let folder = pathDirName(path); vaultPath && folder.length > vaultPath.length; folder = pathDirName(folder)) all.add(folder)
    return all
  }
  const exists = (path: string) => files.has(path) || allFolders().has(path)
  const send = (member: string, ...payload: unknown[]) => listeners.get(member)?.forEach((listener) => listener(...payload))

  function search(expression: string, start: string, end: string, limit: number): SqlRow[] {
    const words = [...expression.matchAll(/"([^"]+)"/g)].map((match) => match[1]!.toLowerCase())
    const rows: SqlRow[] = []
    for (const [path, text] of files) {
      const title = pathBaseName(path).replace(/\.md$/, '')
      const whole = `${title}\n${text}`.toLowerCase()
      if (!words.every((word) => whole.includes(word))) continue
      const at = Math.max(0, text.toLowerCase().indexOf(words[0]!) - 30)
      const pattern = new RegExp(words.map((word) => word.replace(/[^\p{L}\p{N}]/gu, '.')).join('|'), 'giu')
      const snippet = (at ? '…' : '') + text.slice(at, at + 130).replace(pattern, (hit) => start + hit + end) + '…'
      rows.push({ path, title, snippet, rank: -1 })
    }
    return rows.slice(0, limit)
  }

  const members: Partial<AppBridge> = {
    runtimeFsReadFile: async (path) => {
      const text = files.get(path)
      if (text === undefined) throw new Error(`ENOENT: no such file or directory, open '${path}'`)
      return text
    },
    runtimeFsWriteFile: async (path, text) => void files.set(path, text),
    runtimeFsExists: async (path) => exists(path),
    runtimeFsIsSameFile: async (path, other) => path === other,
    runtimeFsMkdir: async (path) => void folders.add(path),
    runtimeFsScanDir: async () => [
      ...[...allFolders()].map((path) => info(path, true)),
      ...[...files.keys()].map((path) => info(path, false)),
    ],
    runtimeFsRename: async (oldPath, newPath) => {
      for (const [path, text] of files)
        if (path === oldPath || path.startsWith(`${oldPath}/`)) {
          files.delete(path)
          files.set(newPath + path.slice(oldPath.length), text)
        }
      if (folders.delete(oldPath)) folders.add(newPath)
    },
    deleteFile: async (gone) => {
      for (const path of files.keys()) if (path === gone || path.startsWith(`${gone}/`)) files.delete(path)
      folders.delete(gone)
      return { success: true }
    },
    runtimeDbQuery: async (sql: string, params: SqlValue[] = []): Promise<SqlRow[]> => {
      if (sql.includes('notes_fts')) return search(String(params[2]), String(params[0]), String(params[1]), Number(params[3]))
      const value = preferences.get(String(params[0]))
      return value === undefined ? [] : [{ value }]
    },
    runtimeDbRun: async (_sql, params = []) => {
      preferences.set(String(params[0]), String(params[1]))
      return { changes: 1, lastInsertRowid: 1 }
    },
    indexNoteContent: async () => true,
    selectFolder: async () => vaultPath,
    startWatching: async () => undefined,
    loadSettings: async () => settings,
    saveSettings: async (next) => (Object.assign(settings, next), true),
    clipboardWriteText: async () => true as const,
    markMarkdownFileOpenReady: () => {},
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

  return {
    bridge,
    files,
    send,
    writeOutside(path, text) {
      const known = files.has(path)
      files.set(path, text)
      send(known ? 'onFileChanged' : 'onFileAdded', info(path, false))
    },
  }
}
