export {
  createExportController,
  exportController,
  getExportPort,
  type ExportController,
  type ExportControllerOptions,
  type ExportPort,
} from './export-controller.ts'
export type { ExportAdapter, ExportFormat, ExportResult, ShowToast } from './export-note.ts'
