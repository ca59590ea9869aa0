export { canvasController } from './canvas-controller.ts'

export { excalidrawDrawingFile } from './drawing-file.ts'
export { DRAWING_SOURCE, picturesWithin, type DrawingElement, type ExcalidrawScene } from './scene.ts'
export { mtimeKey, plannerThemeName, sketchThumbnail } from './sketch-thumbnails.ts'
export { loadWhiteboard } from './whiteboard.ts'
