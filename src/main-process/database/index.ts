import {
  getNextDayOfWeekStr,
  hashTaskContent,
  isAlwaysAutoTrack,
  isInsideBackticks,
  isStructuralLine,
  mapTaskStatusToDbStatus,
  normalizeCreatedAtInline,
  normalizeTaskText,
  parseTaskMetadata,
  readTasksMode,
  statusToMarkdownCheckbox,
} from '#shared/markdown/index.ts'
import { eraseDeletedWords } from './erase-words.ts'
import { resumeFullTextMoves } from './full-text-moves.ts'
import { getTransactionScope } from './index-scope.ts'
import { moveNotePaths, type MoveNotePathsOptions } from './note-paths.ts'
import { createNoteProtection } from './protect-notes.ts'
import { openConnection } from './open-connection.ts'
import { openOrReplace } from './damaged-file.ts'
import { createActionItemsRepository } from './repositories/action-items.ts'
import { createAIQuotaRepository } from './repositories/ai-quota.ts'
import { createAskBrainRepository } from './repositories/ask-brain.ts'
import { createAttachmentsRepository } from './repositories/attachments.ts'
import { createAudioRecordingsRepository } from './repositories/audio-recordings.ts'
import { createAuditLogRepository } from './repositories/audit-log.ts'
import { createBacklinksRepository } from './repositories/backlinks.ts'
import { createCronSchedulesRepository } from './repositories/cron-schedules.ts'
import { createEventLinksRepository } from './repositories/event-links.ts'
import { createFullTextRepository } from './repositories/full-text.ts'
import { createKanbanRepository } from './repositories/kanban.ts'
import { createWaitingAttachmentsRepository } from './repositories/waiting-attachments.ts'
import { createNoteSummariesRepository } from './repositories/note-summaries.ts'
import { createNotesRepository } from './repositories/notes.ts'
import { createPreferencesRepository } from './repositories/preferences.ts'
import { createScratchpadRepository } from './repositories/scratchpad.ts'
import { createTagsRepository } from './repositories/tags.ts'
import { createVoiceInsightsRepository } from './repositories/voice-insights.ts'
import { createTaskReader, type TaskReader } from './task-exclusion.ts'

export type IndexDatabase = ReturnType<typeof openIndexDatabase>

/**
 * Opens the index database, and returns all operations on it as one object. `taskReader` knows the folders whose tasks
 * the user's settings exclude. `tellOriginsGone` is called when cards of the inbox or jots have gone with a note that was
 * protected.
 */
export function openIndexDatabase(
  file: string,
  taskReader: TaskReader = createTaskReader(''),
  tellOriginsGone: () => void = () => {},
) {
  const { connection, damagedFile } = openOrReplace(file, openConnection)
  const scope = getTransactionScope(connection)

  // A repository may use those created before it.
  const notes = createNotesRepository(connection)
  const tags = createTagsRepository(connection)
  const { setPrefStmt, ...preferences } = createPreferencesRepository(connection)
  const actionItems = createActionItemsRepository(connection, taskReader)
  const kanban = createKanbanRepository(connection)
  const backlinks = createBacklinksRepository(connection, notes)
  const scratchpad = createScratchpadRepository(connection)
  const askBrain = createAskBrainRepository(connection)
  const aiQuota = createAIQuotaRepository(connection, setPrefStmt)
  const noteSummaries = createNoteSummariesRepository(connection)
  const attachments = createAttachmentsRepository(connection)
  const waitingAttachments = createWaitingAttachmentsRepository(connection, attachments)
  const audioRecordings = createAudioRecordingsRepository(connection)
  const voiceInsights = createVoiceInsightsRepository(connection)
  const eventLinks = createEventLinksRepository(connection)
  const cronSchedules = createCronSchedulesRepository(connection)
  const auditLog = createAuditLogRepository(connection)
  const fullText = createFullTextRepository(connection)

  setTimeout(() => {
    afterStart().catch((error) => console.error('[Database] Work after the start failed:', error))
  }, 0)
  async function afterStart(): Promise<void> {
    await scope.step(() => {
      if (connection.open) notes.backfillBuckets()
    })
    if (connection.open) await resumeFullTextMoves(connection)
    if (connection.open) await eraseDeletedWords(connection)
  }

  return {
    /** The path of the old index if it was damaged and this start has replaced it. */
    damagedFile,
    getDb: () => connection,
    /** Does nothing, since opening the index has already prepared it. */
    initDatabase: () => {},
    /**
     * Waits for its turn in the queue. `setPreference` is for code that already has the turn; in
     * another's transaction it could be rolled back.
     */
    storePreference: (key: string, value: string) => scope.step(() => preferences.setPreference(key, value)),
    moveNotePaths: (oldPath: string, newPath: string, moveOptions?: MoveNotePathsOptions) =>
      moveNotePaths(connection, oldPath, newPath, moveOptions),

    ...createNoteProtection(connection, tellOriginsGone),

    getNextDayOfWeekStr,
    hashTaskContent,
    isAlwaysAutoTrack,
    isInsideBackticks,
    isStructuralLine,
    mapTaskStatusToDbStatus,
    normalizeCreatedAtInline,
    normalizeTaskText,
    parseTaskMetadata,
    loadTaskExclusionSettings: taskReader.loadTaskExclusionSettings,
    parseTasksFromContent: taskReader.parseTasksFromContent,
    readTasksMode,
    statusToMarkdownCheckbox,

    // Called by name, since a spread of the repository would prepare its statements, which may fail.
    iterateFtsContent: fullText.iterateFtsContent,
    removeFromIndex: fullText.removeFromIndex,
    searchByTitle: fullText.searchByTitle,
    searchContent: fullText.searchContent,

    ...notes,
    ...tags,
    ...preferences,
    ...actionItems,
    ...kanban,
    ...backlinks,
    ...scratchpad,
    ...askBrain,
    ...aiQuota,
    ...noteSummaries,
    ...attachments,
    ...waitingAttachments,
    ...audioRecordings,
    ...voiceInsights,
    ...eventLinks,
    ...cronSchedules,
    ...auditLog,
  }
}

export { createCallbackDb } from './callback-db.ts'
export { resumeFullTextMoves } from './full-text-moves.ts'
export { clearSuspicion } from './damaged-file.ts'
export { noteFileFailure, onFileFailure, suspectDamage } from './file-failures.ts'
export { FULL_TEXT_PATH_IS } from './full-text-rows.ts'
export { shortenLog } from './erase-words.ts'
export { giveMemoryBack } from './give-memory-back.ts'
export { getTransactionScope } from './index-scope.ts'
export { createTaskReader } from './task-exclusion.ts'
export { TASKS_MIGRATION_DONE } from './open-connection.ts'
export { REMOVED_ANSWER } from './protect-notes.ts'
export type { InsertRow } from './repositories/prepared.ts'
export type * from './types.ts'

export { changeVaultTables, createForEachVault, forgetKeptVaults, TASKS_READ_BY } from './vault-tables.ts'
export { wireDatabase } from './wire-database.ts'
export { isWordIndexSound, renewWordIndex } from './word-index.ts'
export { writeFileAnewIfWanted } from './write-file-anew.ts'
