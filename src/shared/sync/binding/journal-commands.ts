import { createJournalCommandGuard } from '../../database/index.ts'
import { JOURNAL_MIGRATIONS, JOURNAL_SCHEMA } from '../journal-schema.ts'
import { ACCOUNT_GATE_SCHEMA } from './account-gate-schema.ts'
import { REGISTRY_MIGRATION_V1_V2, REGISTRY_SCHEMA } from './registry-schema.ts'

/** Checks each command twice: in the window before it is sent, and in the main process before it runs. */
export const guardJournalCommand = createJournalCommandGuard([
  JOURNAL_SCHEMA,
  ...JOURNAL_MIGRATIONS,
  REGISTRY_SCHEMA,
  REGISTRY_MIGRATION_V1_V2,
  ACCOUNT_GATE_SCHEMA,
])
