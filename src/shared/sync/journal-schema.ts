/**
 * The SQL of a binding's sync journal. The window sends these texts and the main process executes nothing else, so
 * both compile them from here. A journal lives for years: a text may only change together with a new version.
 */
export const JOURNAL_SCHEMA_VERSION = 14

export const JOURNAL_TABLES = [
  'sf_control',
  'sf_items',
  'sf_versions',
  'sf_operations',
  'sf_inbox',
  'sf_incoming',
  'sf_apply_intents',
  'sf_apply_observations',
  'sf_resolutions',
  'sf_setup',
  'sf_setup_approvals',
  'sf_local_moves',
  'sf_checkpoint_heads',
  'sf_capture_stages',
  'sf_staged_captures',
  'sf_retention_marks',
] as const

/** These texts enclose the content within a stored capture. */
const BODY_OPENING = `'"body":"'`
const BODY_CLOSING = `'","hash":"'`

const bodyStart = (capture: string) => `instr(substr(${capture},1,65543),${BODY_OPENING})`
const bodyEnd = (capture: string) => `instr(${capture},${BODY_CLOSING})`

/** Whether the capture text in a column still holds its content. */
export const hasBody = (capture: string) => `(${bodyStart(capture)}>1 AND ${bodyEnd(capture)}>${bodyStart(capture)}+8)`

/** The capture text without its content. Only for texts that hold one. */
export const withoutBody = (capture: string) =>
  `substr(${capture},1,${bodyStart(capture)}+7)||substr(${capture},${bodyEnd(capture)})`

const noOpenApply = (itemId: string) =>
  `NOT EXISTS(SELECT 1 FROM sf_apply_intents open WHERE open.item_id=${itemId} AND open.state IN ('prepared','review'))`

/** Whether nothing can need the content of a row any more. Triggers and the compaction share these conditions. */
export const compactableVersion = (row: string) =>
  `(${row}.kind='put'
    AND NOT EXISTS(SELECT 1 FROM sf_items i WHERE i.item_id=${row}.item_id
      AND (i.generation=${row}.generation OR i.base_generation=${row}.generation))
    AND NOT EXISTS(SELECT 1 FROM sf_operations o WHERE o.item_id=${row}.item_id AND o.generation=${row}.generation
      AND o.state='pending')
    AND ${noOpenApply(`${row}.item_id`)})`

export const compactableIncoming = (row: string) =>
  `(${row}.kind='put'
    AND EXISTS(SELECT 1 FROM sf_inbox c WHERE c.revision=${row}.revision AND c.applied=1)
    AND NOT EXISTS(SELECT 1 FROM sf_items i WHERE i.base_remote_revision=${row}.revision)
    AND ${noOpenApply(`${row}.item_id`)})`

export const compactableIntent = (row: string) =>
  `(${row}.state IN ('committed','superseded')
    AND ${noOpenApply(`${row}.item_id`)}
    AND NOT EXISTS(SELECT 1 FROM sf_resolutions r WHERE r.case_id=${row}.id AND r.state='prepared'))`

const same = (...columns: string[]) => columns.map((column) => `new.${column} IS old.${column}`).join(' AND ')
const changed = (...columns: string[]) => columns.map((column) => `new.${column} IS NOT old.${column}`).join(' OR ')
const emptied = (column: string) => `(${hasBody(`old.${column}`)} AND new.${column}=${withoutBody(`old.${column}`)})`
const sameOrEmptied = (column: string) => `(new.${column} IS old.${column} OR ${emptied(column)})`

function immutable(trigger: string, table: string, message: string, when?: string): string {
  return `CREATE TRIGGER ${trigger} BEFORE UPDATE ON ${table}${when ? `\nWHEN ${when}` : ''}
BEGIN SELECT RAISE(ABORT,'${message}'); END;
`
}

const CAPTURE_STAGES = `CREATE TABLE sf_capture_stages (
  slot TEXT PRIMARY KEY CHECK (slot IN ('setup-local','setup-remote','observation')),
  id TEXT NOT NULL UNIQUE,
  manifest_json TEXT NOT NULL
);
CREATE TABLE sf_staged_captures (
  stage_id TEXT NOT NULL REFERENCES sf_capture_stages(id) ON DELETE CASCADE,
  capture_key TEXT NOT NULL,
  source_key TEXT NOT NULL,
  item_id TEXT NOT NULL,
  capture_json TEXT NOT NULL,
  PRIMARY KEY (stage_id, capture_key)
);
`

const LOCAL_MOVES = `CREATE TABLE sf_local_moves (
  id TEXT PRIMARY KEY,
  digest TEXT NOT NULL
);
${immutable('sf_local_moves_immutable', 'sf_local_moves', 'Immutable local move receipt')}`

const SETUP_APPROVALS = `CREATE TABLE sf_setup_approvals (
  digest TEXT PRIMARY KEY,
  plan_json TEXT NOT NULL
);
${immutable('sf_setup_approvals_immutable', 'sf_setup_approvals', 'Immutable setup approval')}`

const controlOfVersion = (version: number) => `CREATE TABLE sf_control (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  schema_version INTEGER NOT NULL CHECK (schema_version = ${version}),
  binding_json TEXT NOT NULL,
  run_generation INTEGER NOT NULL DEFAULT 0 CHECK (run_generation >= 0),
  mode TEXT NOT NULL DEFAULT 'active' CHECK (mode IN ('active','paused','rejoin')),
  setup_state TEXT CHECK (setup_state IN ('prepared','initializing','active')),
  setup_digest TEXT,
  received_cursor INTEGER NOT NULL DEFAULT 0 CHECK (received_cursor >= 0),
  applied_cursor INTEGER NOT NULL DEFAULT 0 CHECK (applied_cursor BETWEEN 0 AND received_cursor),
  observed_head INTEGER NOT NULL DEFAULT 0 CHECK (observed_head >= received_cursor),
  has_checked INTEGER NOT NULL DEFAULT 0 CHECK (has_checked IN (0,1))
);
`

const SETUP = `CREATE TABLE sf_setup (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  plan_json TEXT NOT NULL,
  remote_receipt_json TEXT
);
${immutable(
  'sf_setup_immutable',
  'sf_setup',
  'Immutable setup approval or receipt',
  `${changed('singleton', 'plan_json')} OR old.remote_receipt_json IS NOT NULL`,
)}`

const ITEMS = `CREATE TABLE sf_items (
  item_id TEXT PRIMARY KEY,
  item_type TEXT NOT NULL CHECK (item_type IN ('file','state')),
  generation INTEGER NOT NULL CHECK (generation > 0),
  base_revision INTEGER NOT NULL DEFAULT 0 CHECK (base_revision >= 0),
  base_generation INTEGER,
  base_remote_revision INTEGER REFERENCES sf_incoming(revision),
  attention TEXT,
  superseded_by TEXT REFERENCES sf_items(item_id),
  last_remote_metadata TEXT
);
`

const VERSIONS = `CREATE TABLE sf_versions (
  item_id TEXT NOT NULL REFERENCES sf_items(item_id),
  generation INTEGER NOT NULL CHECK (generation > 0),
  kind TEXT NOT NULL CHECK (kind IN ('put','delete')),
  fingerprint TEXT NOT NULL,
  metadata_ciphertext TEXT,
  ciphertext_base64 TEXT,
  ciphertext_sha256 TEXT,
  ciphertext_bytes INTEGER,
  path_claim_json TEXT NOT NULL,
  PRIMARY KEY (item_id, generation),
  CHECK (CASE kind
    WHEN 'delete' THEN metadata_ciphertext IS NULL AND ciphertext_base64 IS NULL
      AND ciphertext_sha256 IS NULL AND ciphertext_bytes IS NULL
    ELSE metadata_ciphertext IS NOT NULL AND ciphertext_base64 IS NOT NULL
      AND ciphertext_sha256 IS NOT NULL AND ciphertext_bytes IS NOT NULL AND ciphertext_bytes > 0
  END)
);
`

const VERSION_PATH_HISTORY = `CREATE INDEX sf_versions_path_history
  ON sf_versions(json_extract(path_claim_json,'$.leaf'), item_id, generation) WHERE kind='put';
`

const VERSIONS_TRIGGER = immutable(
  'sf_versions_immutable',
  'sf_versions',
  'Immutable captured version',
  `(new.ciphertext_base64='' AND old.ciphertext_base64<>''
  AND ${same('item_id', 'generation', 'kind', 'fingerprint', 'metadata_ciphertext', 'ciphertext_sha256', 'ciphertext_bytes', 'path_claim_json')}
  AND ${compactableVersion('old')}) IS NOT TRUE`,
)

const OPERATIONS = `CREATE TABLE sf_operations (
  operation_id TEXT PRIMARY KEY,
  item_id TEXT NOT NULL,
  generation INTEGER NOT NULL,
  request_json TEXT NOT NULL,
  request_digest TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'pending' CHECK (state IN ('pending','accepted','rejected')),
  receipt_json TEXT,
  FOREIGN KEY (item_id, generation) REFERENCES sf_versions(item_id, generation),
  CHECK ((state = 'pending') = (receipt_json IS NULL))
);
CREATE UNIQUE INDEX sf_one_pending_operation ON sf_operations(item_id) WHERE state='pending';
${immutable(
  'sf_operations_immutable',
  'sf_operations',
  'Immutable operation or receipt',
  `${changed('operation_id', 'item_id', 'generation', 'request_json', 'request_digest')} OR old.state<>'pending'`,
)}`

const INBOX = `CREATE TABLE sf_inbox (
  revision INTEGER PRIMARY KEY CHECK (revision > 0),
  item_id TEXT NOT NULL,
  operation_id TEXT NOT NULL UNIQUE,
  change_json TEXT NOT NULL,
  initial_head INTEGER NOT NULL DEFAULT 0 CHECK (initial_head IN (0,1)),
  applied INTEGER NOT NULL DEFAULT 0 CHECK (applied IN (0,1))
);
CREATE INDEX sf_inbox_item_revision ON sf_inbox(item_id, revision);
${immutable(
  'sf_inbox_immutable',
  'sf_inbox',
  'Immutable received revision',
  `${changed('revision', 'item_id', 'operation_id', 'change_json', 'initial_head')} OR new.applied<old.applied`,
)}`

const CHECKPOINT_HEADS = `CREATE TABLE sf_checkpoint_heads (
  revision INTEGER PRIMARY KEY REFERENCES sf_inbox(revision),
  checkpoint_cursor INTEGER NOT NULL CHECK (checkpoint_cursor >= revision)
);
${immutable('sf_checkpoint_heads_immutable', 'sf_checkpoint_heads', 'Immutable checkpoint head')}`

const INCOMING = `CREATE TABLE sf_incoming (
  revision INTEGER PRIMARY KEY REFERENCES sf_inbox(revision),
  item_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('put','delete')),
  fingerprint TEXT NOT NULL,
  capture_json TEXT NOT NULL
);
`

const INCOMING_TRIGGER = immutable(
  'sf_incoming_immutable',
  'sf_incoming',
  'Immutable incoming snapshot',
  `(${same('revision', 'item_id', 'kind', 'fingerprint')} AND ${emptied('capture_json')}
  AND ${compactableIncoming('old')}) IS NOT TRUE`,
)

const APPLY_INTENTS = `CREATE TABLE sf_apply_intents (
  id TEXT PRIMARY KEY,
  revision INTEGER NOT NULL REFERENCES sf_incoming(revision),
  item_id TEXT NOT NULL,
  expected_generation INTEGER NOT NULL CHECK (expected_generation >= 0),
  expected_base_revision INTEGER NOT NULL CHECK (expected_base_revision >= 0),
  before_json TEXT,
  target_before_json TEXT,
  merged_json TEXT,
  source_path TEXT,
  target_path TEXT,
  state TEXT NOT NULL CHECK (state IN ('prepared','committed','review','superseded')),
  reason TEXT
);
CREATE UNIQUE INDEX sf_one_active_apply ON sf_apply_intents(item_id) WHERE state IN ('prepared','review');
`

const APPLY_INTENTS_TRIGGER = immutable(
  'sf_apply_inputs_immutable',
  'sf_apply_intents',
  'Immutable apply intent',
  `${changed('id', 'revision', 'item_id', 'expected_generation', 'expected_base_revision', 'source_path', 'target_path')}
  OR (old.state IN ('prepared','review') AND (${changed('before_json', 'target_before_json', 'merged_json')}))
  OR (old.state IN ('committed','superseded') AND (${same('state', 'reason')}
    AND (${changed('before_json', 'target_before_json', 'merged_json')})
    AND ${['before_json', 'target_before_json', 'merged_json'].map(sameOrEmptied).join('\n    AND ')}
    AND ${compactableIntent('old')}) IS NOT TRUE)`,
)

const APPLY_OBSERVATIONS = `CREATE TABLE sf_apply_observations (
  intent_id TEXT NOT NULL REFERENCES sf_apply_intents(id),
  location TEXT NOT NULL CHECK (location IN ('source','target','quarantine','stage')),
  fingerprint TEXT NOT NULL,
  capture_json TEXT NOT NULL,
  PRIMARY KEY (intent_id, location, fingerprint)
);
${immutable('sf_apply_observations_immutable', 'sf_apply_observations', 'Immutable apply observation')}`

const RESOLUTIONS = `CREATE TABLE sf_resolutions (
  id TEXT PRIMARY KEY,
  case_id TEXT NOT NULL REFERENCES sf_apply_intents(id),
  plan_json TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('prepared','committed','review')),
  reason TEXT
);
CREATE UNIQUE INDEX sf_one_prepared_resolution ON sf_resolutions(case_id) WHERE state='prepared';
${immutable(
  'sf_resolution_immutable',
  'sf_resolutions',
  'Immutable resolution',
  `${changed('id', 'case_id', 'plan_json')} OR old.state<>'prepared'`,
)}`

const PENDING_INDEXES = `CREATE INDEX sf_inbox_pending_revision ON sf_inbox(revision) WHERE applied=0;
CREATE INDEX sf_inbox_pending_item ON sf_inbox(item_id, revision) WHERE applied=0;
CREATE INDEX sf_apply_review_page ON sf_apply_intents(id, item_id) WHERE state='review';
`

const RETENTION = `CREATE TABLE sf_retention_marks (
  kind TEXT NOT NULL CHECK (kind IN ('version','incoming','intent','artifact','sweep')),
  key TEXT NOT NULL,
  eligible_at INTEGER NOT NULL CHECK (eligible_at >= 0),
  compacted_at INTEGER CHECK (compacted_at IS NULL OR compacted_at >= eligible_at),
  PRIMARY KEY (kind, key)
);
CREATE INDEX sf_retention_due ON sf_retention_marks(kind, eligible_at) WHERE compacted_at IS NULL;
CREATE INDEX sf_items_base_remote ON sf_items(base_remote_revision) WHERE base_remote_revision IS NOT NULL;
CREATE INDEX sf_apply_intents_finished ON sf_apply_intents(state, id) WHERE state IN ('committed','superseded');
`

export const JOURNAL_SCHEMA = [
  CAPTURE_STAGES,
  LOCAL_MOVES,
  SETUP_APPROVALS,
  controlOfVersion(JOURNAL_SCHEMA_VERSION),
  SETUP,
  ITEMS,
  VERSIONS,
  VERSION_PATH_HISTORY,
  VERSIONS_TRIGGER,
  OPERATIONS,
  INBOX,
  CHECKPOINT_HEADS,
  INCOMING,
  INCOMING_TRIGGER,
  APPLY_INTENTS,
  APPLY_INTENTS_TRIGGER,
  APPLY_OBSERVATIONS,
  RESOLUTIONS,
  PENDING_INDEXES,
  RETENTION,
].join('')

function migration(from: number, change: string): string {
  return `ALTER TABLE sf_control RENAME TO sf_control_v${from};
${controlOfVersion(from + 1)}INSERT INTO sf_control (singleton, schema_version, binding_json, run_generation, mode,
  setup_state, setup_digest, received_cursor, applied_cursor, observed_head, has_checked)
SELECT singleton, ${from + 1}, binding_json, run_generation, mode,
  setup_state, setup_digest, received_cursor, applied_cursor, observed_head, has_checked FROM sf_control_v${from};
DROP TABLE sf_control_v${from};
${change}`
}

/** The oldest version that can be raised. */
export const FIRST_JOURNAL_VERSION = 6

/** Each raises a journal by one version, beginning with the oldest. */
export const JOURNAL_MIGRATIONS: readonly string[] = [
  LOCAL_MOVES,
  `ALTER TABLE sf_apply_intents ADD COLUMN merged_json TEXT;
DROP TRIGGER sf_apply_inputs_immutable;
${APPLY_INTENTS_TRIGGER}`,
  CHECKPOINT_HEADS,
  CAPTURE_STAGES,
  VERSION_PATH_HISTORY,
  PENDING_INDEXES,
  SETUP_APPROVALS,
  `DROP TRIGGER sf_versions_immutable;
DROP TRIGGER sf_incoming_immutable;
DROP TRIGGER sf_apply_inputs_immutable;
${VERSIONS_TRIGGER}${INCOMING_TRIGGER}${APPLY_INTENTS_TRIGGER}${RETENTION}`,
].map((change, index) => migration(FIRST_JOURNAL_VERSION + index, change))
