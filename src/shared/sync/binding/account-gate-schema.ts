/** The journal host runs only this very text. */
export const ACCOUNT_GATE_SCHEMA = `
CREATE TABLE sf_account_gate (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  schema_version INTEGER NOT NULL CHECK (schema_version = 1),
  revision INTEGER NOT NULL CHECK (revision >= 0),
  state TEXT NOT NULL CHECK (state IN ('empty', 'blocked', 'active')),
  record_id TEXT,
  record_digest TEXT,
  CHECK (
    (state = 'active' AND record_id IS NOT NULL AND record_digest IS NOT NULL)
    OR (state <> 'active' AND record_id IS NULL AND record_digest IS NULL)
  )
);
`
