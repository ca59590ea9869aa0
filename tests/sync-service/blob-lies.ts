import { randomBytes } from 'node:crypto'
import type { SyncService } from './service.ts'
import { openStorage } from './storage.ts'

interface SealedFile {
  metadata: string
  content: Buffer
}

interface BlobRow {
  id: string
  vault: string
  version: number
  cursor: number
}

/**
 * What a service can do that has no key but shows its clients whatever it likes, or has lost some of its data. It lies about
 * the files of the blob engine.
 */
export function blobLies({ folder }: Pick<SyncService, 'folder'>) {
  const storage = openStorage(folder)
  const blobOf = (id: string) => storage.row<BlobRow>('SELECT * FROM blobs WHERE id = ?', id)!
  const objectOf = ({ id, version }: Pick<BlobRow, 'id' | 'version'>) => `${id}.${version}`

  function nextCursor(vault: string): number {
    storage.run('UPDATE blobVaults SET cursor = cursor + 1 WHERE id = ?', vault)
    return storage.row<{ cursor: number }>('SELECT cursor FROM blobVaults WHERE id = ?', vault)!.cursor
  }

  /** Shows a sealed file as the newest version of a blob, even if the blob was deleted or never there. */
  function show(vault: string, id: string, { metadata, content }: SealedFile): void {
    const version = (blobOf(id)?.version ?? 0) + 1
    const bytes = content.length
    storage.writeObject(vault, objectOf({ id, version }), content)
    storage.run('INSERT OR REPLACE INTO blobVersions VALUES (?, ?, ?, ?, ?)', id, version, metadata, bytes, Date.now())
    const values = [id, vault, version, nextCursor(vault), metadata, bytes]
    storage.run('INSERT OR REPLACE INTO blobs VALUES (?, ?, ?, NULL, 0, ?, ?, ?)', ...values)
  }

  return {
    show,
    /** Copies what the service has of a file now. Nobody can make it forget that. */
    keep(id: string): SealedFile {
      const blob = blobOf(id)
      const last = 'SELECT metadata FROM blobVersions WHERE blob = ? AND version = ?'
      return {
        metadata: storage.row<{ metadata: string }>(last, id, blob.version)!.metadata,
        content: storage.readObject(blob.vault, objectOf(blob)),
      }
    },
    damaged: ({ metadata }: SealedFile): string =>
      randomBytes(Buffer.from(metadata, 'base64').length).toString('base64'),
    /** Has never stored the last version of a file, though a device has its receipt. */
    takeBack(id: string): void {
      const blob = blobOf(id)
      storage.run('DELETE FROM blobVersions WHERE blob = ? AND version = ?', id, blob.version)
      const last = 'SELECT version, metadata, bytes FROM blobVersions WHERE blob = ? ORDER BY version DESC LIMIT 1'
      const before = storage.row<{ version: number; metadata: string; bytes: number }>(last, id)
      if (!before) return void storage.run('DELETE FROM blobs WHERE id = ?', id)
      const change = 'UPDATE blobs SET version = ?, metadata = ?, bytes = ?, cursor = ? WHERE id = ?'
      storage.run(change, before.version, before.metadata, before.bytes, nextCursor(blob.vault), id)
    },
    /** Returns a function that brings the whole cloud vault back to what it is now. */
    backUp(vault: string): () => void {
      const tables = {
        blobVaults: storage.rows<object>('SELECT * FROM blobVaults WHERE id = ?', vault),
        blobs: storage.rows<BlobRow>('SELECT * FROM blobs WHERE vault = ?', vault),
        blobVersions: storage.rows<{ blob: string; version: number }>(
          'SELECT * FROM blobVersions WHERE blob IN (SELECT id FROM blobs WHERE vault = ?)',
          vault,
        ),
      }
      const objects = tables.blobVersions.map(({ blob: id, version }) => {
        const name = objectOf({ id, version })
        return [name, storage.readObject(vault, name)] as const
      })
      return () => {
        storage.run('DELETE FROM blobVersions WHERE blob IN (SELECT id FROM blobs WHERE vault = ?)', vault)
        storage.run('DELETE FROM blobs WHERE vault = ?', vault)
        for (const [table, rows] of Object.entries(tables))
          for (const row of rows) {
            const values = Object.values(row)
            storage.run(`INSERT OR REPLACE INTO ${table} VALUES (${values.map(() => '?').join(', ')})`, ...values)
          }
        for (const [name, content] of objects) storage.writeObject(vault, name, content)
      }
    },
    close: storage.close,
  }
}
