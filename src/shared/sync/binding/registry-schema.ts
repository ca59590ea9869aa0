export const REGISTRY_SCHEMA_VERSION = 2
export const REGISTRY_TABLES = ['sf_binding_control', 'sf_bindings', 'sf_retired_bindings']

const RETIRED_BINDINGS = `
CREATE TABLE sf_retired_bindings (
  binding_id TEXT PRIMARY KEY,
  binding_json TEXT NOT NULL,
  root_json TEXT NOT NULL,
  retired_at INTEGER NOT NULL
);
CREATE TRIGGER sf_retired_binding_immutable BEFORE UPDATE ON sf_retired_bindings
BEGIN SELECT RAISE(ABORT, 'Retired sync binding is history'); END;
CREATE TRIGGER sf_retired_binding_kept BEFORE DELETE ON sf_retired_bindings
BEGIN SELECT RAISE(ABORT, 'Retired sync binding is history'); END;
`

/** The journal host runs only these very texts. */
export const REGISTRY_SCHEMA = `
CREATE TABLE sf_binding_control (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  schema_version INTEGER NOT NULL CHECK (schema_version = 2)
);
CREATE TABLE sf_bindings (
  binding_id TEXT PRIMARY KEY,
  binding_json TEXT NOT NULL,
  root_json TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('allocated', 'ready'))
);
CREATE TRIGGER sf_binding_identity_immutable BEFORE UPDATE OF binding_id, binding_json, root_json ON sf_bindings
BEGIN SELECT RAISE(ABORT, 'Immutable sync binding'); END;
${RETIRED_BINDINGS}`

export const REGISTRY_MIGRATION_V1_V2 = `
CREATE TABLE sf_binding_control_v2 (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  schema_version INTEGER NOT NULL CHECK (schema_version = 2)
);
INSERT INTO sf_binding_control_v2 VALUES (1, 2);
DROP TABLE sf_binding_control;
ALTER TABLE sf_binding_control_v2 RENAME TO sf_binding_control;
${RETIRED_BINDINGS}`
