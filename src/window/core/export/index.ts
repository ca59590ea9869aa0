export { bundledFontFace } from './bundled-font-face.ts'
export { exportController } from './export-controller.ts'
export type { ExportFormat } from './export-note.ts'
export { fitWidth } from './fit-width.ts'
