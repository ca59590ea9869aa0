import { isLockedFilePath } from '#shared/paths/index.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { excalidrawDrawingFile } from './drawing-file.ts'
import { picturesWithin, type ExcalidrawScene } from './scene.ts'
import { loadWhiteboard } from './whiteboard.ts'

export type SketchThumbnail = { kind: 'empty' } | { kind: 'svg'; svg: string }

const SKETCH_THUMB_LIMIT = 24

/** The promises themselves, so that one picture is drawn only once. The oldest comes first. */
const sketchThumbCache = new Map<string, Promise<SketchThumbnail>>()

/** Drawings know only these two. */
export const plannerThemeName = (): 'light' | 'dark' =>
  document.documentElement.classList.contains('theme-light') ? 'light' : 'dark'

/** Distinguishes one version of a file from the next; undefined when its time is unknown. */
export function mtimeKey(modified: Date | string | null | undefined): string | undefined {
  const time = modified ? new Date(modified).getTime() : NaN
  return Number.isNaN(time) ? undefined : String(time)
}

/** A fill may be an address as well, which the browser would ask for. What is no colour counts as white. */
function keepOnlyColors(svg: SVGSVGElement): void {
  for (const name of ['fill', 'stroke']) {
    for (const shape of svg.querySelectorAll(`[${name}]`)) {
      const paint = shape.getAttribute(name)!
      if (paint !== 'none' && !CSS.supports('color', paint)) shape.setAttribute(name, 'white')
    }
  }
}

/** The drawing as SVG, in the colours of the theme. To be shown in the page, which lends it the fonts. */
async function renderSketchSvg({
  elements,
  appState,
  files,
}: Pick<ExcalidrawScene, 'elements'> & Partial<ExcalidrawScene>): Promise<string> {
  const { exportToCanvas, exportToSvg } = await loadWhiteboard()
  type Drawing = Parameters<typeof exportToSvg>[0]
  const drawing = {
    elements,
    appState: {
      // Dark pictures are light ones inverted, with their background.
      exportWithDarkMode: plannerThemeName() === 'dark',
      exportBackground: true,
      viewBackgroundColor: '#ffffff',
      ...appState,
    },
    files: picturesWithin(files ?? {}),
  } as unknown as Drawing
  // Loads the fonts into the page: written into each picture, they would take a hundred times its size.
  const texts = elements.filter(({ type }) => type === 'text') as unknown as Drawing['elements']
  if (texts.length) await exportToCanvas({ ...drawing, elements: texts, maxWidthOrHeight: 1 })
  const svg = await exportToSvg({ ...drawing, skipInliningFonts: true })
  keepOnlyColors(svg)
  // A click would leave the program.
  for (const link of svg.querySelectorAll('a')) link.removeAttribute('href')
  return svg.outerHTML
}

async function draw(path: string): Promise<SketchThumbnail> {
  // A cached picture would still be shown after the drawing has been locked again.
  if (isLockedFilePath(path)) return { kind: 'empty' }
  const scene = await excalidrawDrawingFile.read(getRuntime().adapters.fs, path)
  if (!scene?.elements.length) return { kind: 'empty' }
  try {
    return { kind: 'svg', svg: await renderSketchSvg(scene) }
  } catch (error) {
    console.error('[Excalidraw] SVG export error:', error)
    throw new Error('Failed to render SVG', { cause: error })
  }
}

/** A small picture of a drawing file. Kept for as long as `modifiedKey` (see `mtimeKey`) and theme are the same. */
export function sketchThumbnail(path: string, modifiedKey?: string): Promise<SketchThumbnail> {
  if (modifiedKey === undefined) return draw(path)
  const key = [path, plannerThemeName(), modifiedKey].join('|')
  const known = sketchThumbCache.get(key)
  if (known) return known
  const drawing = draw(path)
  if (sketchThumbCache.size >= SKETCH_THUMB_LIMIT) sketchThumbCache.delete(sketchThumbCache.keys().next().value!)
  sketchThumbCache.set(key, drawing)
  drawing.catch(() => {
    if (sketchThumbCache.get(key) === drawing) sketchThumbCache.delete(key)
  })
  return drawing
}
