import { StoredText } from '#shared/notes/index.ts'
import { stripLockedSuffix } from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'
import { drawingCompressor } from './compressor.ts'
import { buildExcalidrawMarkdown, parseExcalidrawMarkdown } from './drawing-markdown.ts'
import { EMPTY_DRAWING_SCENE, parseScene, type ExcalidrawScene } from './scene.ts'

/** Drawings in Markdown; all others are plain JSON. */
const isMarkdownDrawing = (path: string) => /\.md$/i.test(stripLockedSuffix(path))

export const excalidrawDrawingFile = {
  /** Null for a file that holds no drawing, or a damaged one. */
  async parse(path: string, stored: string): Promise<ExcalidrawScene | null> {
    try {
      const { text } = new StoredText(stored)
      return isMarkdownDrawing(path) ? await parseExcalidrawMarkdown(text, drawingCompressor) : parseScene(text)
    } catch (error) {
      console.error('[Excalidraw] Error reading file:', error)
      return null
    }
  },

  /** What the file has to hold for the scene; `stored` is the text that it replaces, and `known` the scene in there. */
  async build(path: string, scene: ExcalidrawScene, stored: string, known?: ExcalidrawScene): Promise<string> {
    if (!isMarkdownDrawing(path)) return JSON.stringify(scene, null, 2)
    const before = new StoredText(stored)
    return before.withText(await buildExcalidrawMarkdown(scene, drawingCompressor, before.text, known))
  },

  async read(fs: Pick<FsDriver, 'readFile'>, path: string): Promise<ExcalidrawScene | null> {
    try {
      return await excalidrawDrawingFile.parse(path, await fs.readFile(path))
    } catch (error) {
      console.error('[Excalidraw] Error reading file:', error)
      return null
    }
  },

  createContent: (): Promise<string> => buildExcalidrawMarkdown(EMPTY_DRAWING_SCENE, drawingCompressor),
}
