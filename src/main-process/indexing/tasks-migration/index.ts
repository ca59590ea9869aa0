export { parseEmbeddedTaskLine, serializeTaskLine } from './embedded-task-line.ts'
export { hasIntentSignal, runTasksV2Migration } from './run-tasks-migration.ts'
export { ensureTasksFrontMatter } from './tasks-front-matter.ts'
