import type { IpcResult } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'
import { createRuntimeDatabase, type RuntimeDatabase } from './database.ts'
import { createFsDriver, type FsDriver } from './files.ts'

/** All that the window's services need of the machine; tests build their own. */
export interface Runtime {
  adapters: { db: RuntimeDatabase; fs: FsDriver }
  preferences: { show(key: string): Promise<string | null>; update(key: string, value: string): Promise<void> }
  indexNoteContent(path: string, title: string, content: string): Promise<boolean>
  /** To the system's trash, unless the user wants it gone at once. */
  deleteFile(path: string): Promise<IpcResult>
}

let shared: Runtime | undefined

export function getRuntime(): Runtime {
  if (shared) return shared
  const db = createRuntimeDatabase()
  shared = {
    adapters: { db, fs: createFsDriver() },
    preferences: {
      async show(key) {
        const [row] = await db.query('SELECT value FROM preferences WHERE key = ?', [key])
        return typeof row?.value === 'string' ? row.value : null
      },
      async update(key, value) {
        await requireAppBridge().runtimeDbRun('INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)', [key, value])
      },
    },
    indexNoteContent: (path, title, content) => requireAppBridge().indexNoteContent(path, title, content),
    deleteFile: (path) => requireAppBridge().deleteFile(path),
  }
  return shared
}
