export { runTasksV2Migration } from './run-tasks-migration.ts'
