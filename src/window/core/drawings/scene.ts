/** A shape of a drawing, in the format of the drawing library. Yorv itself reads only these members. */
export interface DrawingElement {
  id: string
  type: string
  text?: string
  /** The text without the line breaks that only its frame asks for. */
  originalText?: string
  fileId?: string | null
  isDeleted?: boolean
}

/** A drawing as its file holds it. Other programs add members of their own, which stay. */
export interface ExcalidrawScene {
  type: 'excalidraw'
  version: 2
  source: string
  elements: readonly DrawingElement[]
  appState: { viewBackgroundColor?: string; gridSize?: number | null }
  /** The pictures in the drawing, by their ids. */
  files: Record<string, unknown>
}

export const DRAWING_SOURCE = 'https://excalidraw.com'

export const EMPTY_DRAWING_SCENE: ExcalidrawScene = {
  type: 'excalidraw',
  version: 2,
  source: DRAWING_SOURCE,
  elements: [],
  appState: { viewBackgroundColor: '#ffffff', gridSize: null },
  files: {},
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The pictures that the drawing itself holds. Those at an address would be asked for there as soon as it is drawn. */
export const picturesWithin = (files: ExcalidrawScene['files']): ExcalidrawScene['files'] =>
  Object.fromEntries(Object.entries(files).filter(([, file]) => isRecord(file) && /^data:/i.test(String(file.dataURL))))

/** Null if the text is something else than a drawing. Other programs may leave out what is empty. */
export function parseScene(text: string): ExcalidrawScene | null {
  const scene: unknown = JSON.parse(text)
  if (!isRecord(scene) || !Array.isArray(scene.elements ?? [])) return null
  return {
    ...EMPTY_DRAWING_SCENE,
    ...scene,
    elements: (scene.elements as DrawingElement[] | undefined) ?? [],
    appState: isRecord(scene.appState) ? scene.appState : {},
    files: isRecord(scene.files) ? scene.files : {},
  }
}
