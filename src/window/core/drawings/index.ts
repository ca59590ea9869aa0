export { canvasController, createCanvasController } from './canvas-controller.ts'
export type { DrawingFileResult } from './create-drawing-file-service.ts'
export { excalidrawDrawingFile } from './drawing-file.ts'
export { DRAWING_SOURCE, type DrawingElement, type ExcalidrawScene } from './scene.ts'
export {
  mtimeKey,
  plannerThemeName,
  renderSketchSvg,
  sketchThumbnail,
  type SketchThumbnail,
} from './sketch-thumbnails.ts'
export { loadWhiteboard } from './whiteboard.ts'
