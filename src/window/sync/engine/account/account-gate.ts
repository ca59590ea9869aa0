import type { Scope, TransactionScope } from '#shared/database/index.ts'
import { ACCOUNT_GATE_SCHEMA, FoundationAccountError, isUuidV4 } from '#shared/sync/binding/index.ts'
import { isIntegerIn, isSha256Hex, MAX_INTEGER } from '../protocol/index.ts'

export interface AccountGateRow {
  /** Grows with every change of the account. */
  revision: number
  /** "blocked" while the stored account must not be trusted: it is being changed, or that was interrupted. */
  state: 'empty' | 'blocked' | 'active'
  recordId: string | null
  recordDigest: string | null
}

const require = (isValid: boolean, code: string) => {
  if (!isValid) throw new FoundationAccountError(code)
}

function parseAccountGateRow(row: unknown): AccountGateRow {
  const { singleton, schema_version, revision, state, record_id, record_digest } = (row ?? {}) as Record<
    string,
    unknown
  >
  const isSound = singleton === 1 && schema_version === 1 && isIntegerIn(revision, 0)
  const isActive = state === 'active' && isUuidV4(record_id) && isSha256Hex(record_digest)
  const isWithoutRecord = (state === 'empty' || state === 'blocked') && record_id === null && record_digest === null
  require(isSound && (isActive || isWithoutRecord), 'invalid-account-gate')
  return { revision, state, recordId: record_id, recordDigest: record_digest } as AccountGateRow
}

async function readRow(db: Scope): Promise<AccountGateRow> {
  const rows = await db.query('SELECT * FROM sf_account_gate')
  require(rows.length === 1, 'invalid-account-gate')
  return parseAccountGateRow(rows[0])
}

async function prepare(tx: Scope): Promise<void> {
  const tables = await tx.query("SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite_%'")
  if (tables.length === 0) {
    await tx.execute(ACCOUNT_GATE_SCHEMA)
    await tx.run("INSERT INTO sf_account_gate VALUES(1,1,0,'empty',NULL,NULL)")
    return
  }
  const isOwn = tables.length === 1 && tables[0]!.name === 'sf_account_gate'
  require(isOwn, 'dedicated-account-connection-required')
  await readRow(tx)
}

/** Says whether the stored account may be trusted, and which record it must be. */
export class AccountGate {
  readonly #db: TransactionScope

  private constructor(db: TransactionScope) {
    this.#db = db
  }

  static async open(db: TransactionScope): Promise<AccountGate> {
    await db.execute('PRAGMA foreign_keys = ON')
    await db.execute('PRAGMA synchronous = FULL')
    const [keys] = await db.query('PRAGMA foreign_keys')
    const [synchronous] = await db.query('PRAGMA synchronous')
    require(keys?.foreign_keys === 1 && synchronous?.synchronous === 2, 'required-durability-unavailable')
    await db.transaction(prepare)
    return new AccountGate(db)
  }

  read(): Promise<AccountGateRow> {
    return readRow(this.#db)
  }

  /** Begins a change. Only with the revision that this returns can it be completed. */
  block(): Promise<number> {
    return this.#db.transaction(async (tx) => {
      const { revision } = await readRow(tx)
      require(revision < MAX_INTEGER, 'account-generation-exhausted')
      await tx.run(
        "UPDATE sf_account_gate SET revision=revision+1,state='blocked',record_id=NULL,record_digest=NULL WHERE singleton=1",
      )
      return revision + 1
    })
  }

  async activate(revision: number, recordId: string, recordDigest: string): Promise<void> {
    require(isUuidV4(recordId) && isSha256Hex(recordDigest), 'invalid-record-identity')
    const { changes } = await this.#db.run(
      "UPDATE sf_account_gate SET state='active',record_id=?,record_digest=? WHERE singleton=1 AND state='blocked' AND revision=?",
      [recordId, recordDigest, revision],
    )
    require(changes === 1, 'account-transition-replaced')
  }

  async clear(revision: number): Promise<void> {
    const { changes } = await this.#db.run(
      "UPDATE sf_account_gate SET state='empty' WHERE singleton=1 AND state='blocked' AND revision=?",
      [revision],
    )
    require(changes === 1, 'account-transition-replaced')
  }
}
