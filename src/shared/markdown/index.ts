export {
  cleanTaskText,
  emptyTaskFields,
  extractTaskTags,
  hashTaskContent,
  normalizeTaskText,
  parseTaskLine,
  PRIORITY_EMOJI,
  taskStatusOf,
  toCleanText,
  type ParsedTaskLine,
  type TaskFields,
  type TaskPriority,
  type TaskStatusType,
} from './task-line.ts'
export {
  DB_PRIORITIES,
  DEFAULT_TASK_EXCLUDED_FOLDERS,
  isAlwaysAutoTrack,
  isInExcludedFolder,
  isKanbanBoardPath,
  mapTaskStatusToDbStatus,
  parseNoteTaskLines,
  parseTasksOfNote,
  readTasksMode,
  statusToMarkdownCheckbox,
  TASK_STATUS_SYMBOLS,
  taskExclusionOf,
  type DbTaskPriority,
  type DbTaskStatus,
  type NoteTaskStatus,
  type ParsedNoteTask,
  type TaskExclusionSettings,
} from './note-tasks.ts'
export { getNextDayOfWeekStr, normalizeCreatedAtInline, parseTaskMetadata, type TaskMetadata } from './task-metadata.ts'
export { parseTimeBlockLine, scheduleBlockLines, type TimeBlockLine } from './schedule.ts'
export {
  END_OF_DAY,
  formatBlockTime,
  parseMinutesOfDay,
  parseTimeRangePrefix,
  withTaskTime,
  type TaskTime,
} from './time-range.ts'
export {
  formatNewTaskLine,
  formatTaskLine,
  newTaskId,
  normalizeNewTaskLine,
  rewriteTaskLine,
  type TaskLineChanges,
} from './write-task-line.ts'
export { backticksAround, fenceWalker } from './fences.ts'
export { toOneLine } from './one-line.ts'
export { FRONT_MATTER_ENTRY, frontMatterLength, withoutFrontMatter } from './front-matter.ts'
export {
  mergeFrontMatter,
  serializeFrontMatter,
  writeFrontMatterKeys,
  type FrontMatterFields,
  type FrontMatterValue,
} from './merge-front-matter.ts'
export { collectNoteTags } from './note-tags.ts'
export { parseFrontMatter } from './parse-front-matter.ts'
export { extractWikilinks, type ExtractedWikilink } from './wikilinks.ts'
export {
  anyMentionFinder,
  findMentions,
  isSearchedForMentions,
  linkMention,
  linkPattern,
  UNLINKED_MENTION_SKIP_NAMES,
  wordPattern,
  type Mention,
} from './mentions.ts'
export { isInsideBackticks, isStructuralLine } from './prose.ts'
