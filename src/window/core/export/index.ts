export { exportController } from './export-controller.ts'
export type { ExportFormat } from './export-note.ts'
