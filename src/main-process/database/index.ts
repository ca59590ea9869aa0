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
import { createNoteSummariesRepository } from './repositories/note-summaries.ts'
import { createNotesRepository } from './repositories/notes.ts'
import { createPreferencesRepository } from './repositories/preferences.ts'
import { createScratchpadRepository } from './repositories/scratchpad.ts'
import { createTagsRepository } from './repositories/tags.ts'
import { createVoiceInsightsRepository } from './repositories/voice-insights.ts'
import { createTaskReader, type TaskReader } from './task-exclusion.ts'
import { removeLeftPages } from './word-index.ts'

export type IndexDatabase = ReturnType<typeof openIndexDatabase>

/**
 * Opens the index database and offers every operation on it as one flat set of functions. The task reader knows which
 * folders the user's settings leave out.
 */
export function openIndexDatabase(file: string, taskReader: TaskReader = createTaskReader('')) {
  const { connection, damagedFile } = openOrReplace(file, openConnection)
  const scope = getTransactionScope(connection)

  // Later ones may build on earlier ones.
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
    await scope.step(() => {
      if (connection.open) removeLeftPages(connection)
    })
  }

  return {
    /** Where the file lies that had to be replaced, if this start has found it damaged. */
    damagedFile,
    /** The one connection. */
    getDb: () => connection,
    /** Opening has done everything already. */
    initDatabase: () => {},
    /** In its turn: `setPreference` is for those who have the turn, or it would be undone with a window's transaction. */
    storePreference: (key: string, value: string) => scope.step(() => preferences.setPreference(key, value)),
    moveNotePaths: (oldPath: string, newPath: string, moveOptions?: MoveNotePathsOptions) =>
      moveNotePaths(connection, oldPath, newPath, moveOptions),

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

    // By name, since reading its statements would prepare them, which may fail.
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
    ...audioRecordings,
    ...voiceInsights,
    ...eventLinks,
    ...cronSchedules,
    ...auditLog,
  }
}

export { createCallbackDb } from './callback-db.ts'
export { ensureConflictJournalColumns } from './column-upgrades.ts'
export { clearSuspicion, suspectDamage } from './damaged-file.ts'
export { noteFileFailure, onFileFailure } from './file-failures.ts'
export { FULL_TEXT_PATH_IS } from './full-text-rows.ts'
export { giveMemoryBack } from './give-memory-back.ts'
export { getTransactionScope } from './index-scope.ts'
export { createTaskReader } from './task-exclusion.ts'
export { TASKS_MIGRATION_DONE } from './open-connection.ts'
export type * from './types.ts'

export { wireDatabase } from './wire-database.ts'
export { isWordIndexSound, renewWordIndex } from './word-index.ts'
export { writeFileAnewIfWanted } from './write-file-anew.ts'
