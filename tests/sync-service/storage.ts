import { mkdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

const TABLES = `
  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, confirmed INTEGER NOT NULL DEFAULT 0,
    accountSalt TEXT NOT NULL, accountKey TEXT NOT NULL,
    encryptionSalt TEXT, encryptionKey TEXT, wrappedVaultKey TEXT, storageLimit INTEGER
  );
  CREATE TABLE IF NOT EXISTS tokens (
    token TEXT PRIMARY KEY, kind TEXT NOT NULL, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE
  );
  CREATE TABLE IF NOT EXISTS deletions (operation TEXT PRIMARY KEY, account TEXT NOT NULL, done INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS mails (id INTEGER PRIMARY KEY, recipient TEXT NOT NULL, subject TEXT NOT NULL, link TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS vaults (
    id TEXT PRIMARY KEY, account TEXT NOT NULL, name TEXT NOT NULL, createdAt INTEGER NOT NULL,
    epoch INTEGER NOT NULL DEFAULT 1, minCursor INTEGER NOT NULL DEFAULT 0,
    enabled INTEGER NOT NULL DEFAULT 1, deleted INTEGER NOT NULL DEFAULT 0
  );
  CREATE TABLE IF NOT EXISTS operations (
    vault TEXT, id TEXT, digest TEXT NOT NULL, receipt TEXT NOT NULL, PRIMARY KEY (vault, id)
  );
  CREATE TABLE IF NOT EXISTS candidates (
    vault TEXT, id TEXT, operation TEXT NOT NULL, digest TEXT NOT NULL, bytes INTEGER NOT NULL, sha256 TEXT NOT NULL,
    uploaded INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (vault, id)
  );
  CREATE TABLE IF NOT EXISTS revisions (
    vault TEXT, revision INTEGER, itemId TEXT NOT NULL, itemType TEXT NOT NULL, parentRevision INTEGER NOT NULL,
    operationId TEXT NOT NULL, kind TEXT NOT NULL, bytes INTEGER, sha256 TEXT, metadata TEXT, pathClaim TEXT,
    object TEXT, retired INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (vault, revision)
  );
  CREATE INDEX IF NOT EXISTS revisionsOfItem ON revisions (vault, itemId, revision, kind);
  CREATE TABLE IF NOT EXISTS items (
    vault TEXT, id TEXT, type TEXT NOT NULL, revision INTEGER NOT NULL, kind TEXT NOT NULL, bytes INTEGER NOT NULL,
    PRIMARY KEY (vault, id)
  );
  CREATE TABLE IF NOT EXISTS commitments (
    vault TEXT, digest TEXT, itemId TEXT, leaf INTEGER NOT NULL, PRIMARY KEY (vault, digest, leaf, itemId)
  );
  CREATE INDEX IF NOT EXISTS commitmentsOfItem ON commitments (vault, itemId);

  CREATE TABLE IF NOT EXISTS blobVaults (
    id TEXT PRIMARY KEY, account TEXT NOT NULL, name TEXT NOT NULL, createdAt INTEGER NOT NULL,
    cursor INTEGER NOT NULL, minCursor INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS blobs (
    id TEXT PRIMARY KEY, vault TEXT NOT NULL, version INTEGER NOT NULL, deletedAt INTEGER, purged INTEGER NOT NULL,
    cursor INTEGER NOT NULL, metadata TEXT NOT NULL, bytes INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS blobsOfVault ON blobs (vault, cursor);
  CREATE TABLE IF NOT EXISTS blobVersions (
    blob TEXT, version INTEGER, metadata TEXT NOT NULL, bytes INTEGER NOT NULL, createdAt INTEGER NOT NULL,
    PRIMARY KEY (blob, version)
  );
  CREATE TABLE IF NOT EXISTS leases (
    vault TEXT PRIMARY KEY, token TEXT NOT NULL, cursor INTEGER NOT NULL, digest TEXT NOT NULL, expiresAt INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS batches (
    vault TEXT NOT NULL, id TEXT PRIMARY KEY, operation TEXT NOT NULL, handle TEXT NOT NULL, state TEXT NOT NULL,
    request TEXT NOT NULL, lease TEXT, expiresAt INTEGER NOT NULL, receipt TEXT, UNIQUE (vault, operation)
  );
  CREATE TABLE IF NOT EXISTS batchItems (batch TEXT, ordinal INTEGER, item TEXT NOT NULL, PRIMARY KEY (batch, ordinal));
  CREATE TABLE IF NOT EXISTS states (
    vault TEXT, key TEXT, ciphertext TEXT NOT NULL, updatedAt INTEGER NOT NULL, cursor INTEGER NOT NULL,
    PRIMARY KEY (vault, key)
  );
`

export interface StoredVault {
  id: string
  account: string
  name: string
  createdAt: number
  epoch: number
  minCursor: number
  enabled: number
  deleted: number
}

export interface StoredRevision {
  vault: string
  revision: number
  itemId: string
  itemType: 'file' | 'state'
  parentRevision: number
  operationId: string
  kind: 'put' | 'delete'
  bytes: number | null
  sha256: string | null
  metadata: string | null
  pathClaim: string | null
  object: string | null
  retired: number
}

export type Storage = ReturnType<typeof openStorage>

/** Rows in a database, encrypted contents as files beside it. */
export function openStorage(folder: string) {
  const database = new Database(join(folder, 'service.db'))
  database.pragma('journal_mode = WAL')
  database.pragma('synchronous = NORMAL')
  database.pragma('foreign_keys = ON')
  database.exec(TABLES)
  const statements = new Map<string, Database.Statement>()
  const statement = (sql: string) => {
    const known = statements.get(sql) ?? database.prepare(sql)
    statements.set(sql, known)
    return known
  }
  const objectPath = (vault: string, object: string) => join(folder, 'objects', vault, object)
  return {
    row: <T>(sql: string, ...values: unknown[]) => statement(sql).get(...values) as T | undefined,
    rows: <T>(sql: string, ...values: unknown[]) => statement(sql).all(...values) as T[],
    run: (sql: string, ...values: unknown[]) => statement(sql).run(...values).changes,
    atomically: <T>(work: () => T): T => database.transaction(work).immediate(),
    close: () => database.close(),

    writeObject(vault: string, object: string, bytes: Buffer) {
      mkdirSync(join(folder, 'objects', vault), { recursive: true })
      writeFileSync(objectPath(vault, object), bytes)
    },
    readObject: (vault: string, object: string) => readFileSync(objectPath(vault, object)),
    objectBytes: (vault: string, object: string) =>
      statSync(objectPath(vault, object), { throwIfNoEntry: false })?.size ?? null,
    removeObject: (vault: string, object: string) => rmSync(objectPath(vault, object), { force: true }),
    shortenObject: (vault: string, object: string, bytes: number) => truncateSync(objectPath(vault, object), bytes),
    removeObjects: (vault: string) => rmSync(join(folder, 'objects', vault), { recursive: true, force: true }),
  }
}
