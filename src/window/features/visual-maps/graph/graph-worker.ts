import { cameraForAll, centeredOn, type Camera, type Size } from './graph-camera.ts'
import { createGraphLayout, type GraphLayout, type GraphShape } from './graph-layout.ts'
import { drawGraph, MARGIN, MINIMAP, type GraphLook } from './graph-picture.ts'

/** What the page wants to see; each one is answered by a frame. */
export interface FrameRequest {
  /** Null for the one that shows all notes. */
  camera: Camera | null
  size: Size
  ratio: number
  /** The user looks around: the layout waits if it is slow. */
  isHurried: boolean
}

export type GraphRequest =
  | { shape: GraphShape }
  | { look: GraphLook }
  | { frame: FrameRequest }
  | { hold: { node: number; x: number; y: number } }
  | { release: number }

export interface GraphFrame {
  positions: Float32Array
  picture: ImageBitmap
  /** The part of the graph that the picture shows. */
  camera: Camera
  minimap: { picture: ImageBitmap; camera: Camera } | null
  isMoving: boolean
}

/** For each frame, so that a new graph unfolds in a second; a slow layout takes one step for each. */
const STEPS = 3
const SLOW_MS = 30
/** In milliseconds. Drawing the overview of a large graph takes as long as the graph itself. */
const MINIMAP_EVERY = 200

let shape: GraphShape
let look: GraphLook
let layout: GraphLayout
let stepMs = 0
let minimapAt = 0
const canvases = { graph: new OffscreenCanvas(1, 1), minimap: new OffscreenCanvas(1, 1) }

function arrange(): void {
  const start = performance.now()
  for (let step = 0; step < STEPS && layout.isMoving() && performance.now() - start < 7; step++) {
    const before = performance.now()
    layout.tick()
    stepMs = performance.now() - before
  }
}

function draw(which: keyof typeof canvases, camera: Camera, size: Size, ratio: number): ImageBitmap {
  const canvas = canvases[which]
  canvas.width = Math.max(1, Math.floor(size.width * ratio))
  canvas.height = Math.max(1, Math.floor(size.height * ratio))
  const context = canvas.getContext('2d')!
  context.setTransform(ratio, 0, 0, ratio, 0, 0)
  drawGraph(context, shape, look, layout.positions, camera, size, which === 'minimap')
  return canvas.transferToImageBitmap()
}

function drawMinimap(ratio: number): GraphFrame['minimap'] {
  const isDue = !layout.isMoving() || performance.now() - minimapAt > MINIMAP_EVERY
  const camera = isDue && cameraForAll(layout.positions, look.visible, MINIMAP, 15, Infinity)
  if (!camera) return null
  const picture = draw('minimap', camera, MINIMAP, ratio)
  minimapAt = performance.now()
  return { picture, camera }
}

function answer({ camera: wanted, size, ratio, isHurried }: FrameRequest): void {
  const camera = wanted ?? cameraForAll(layout.positions, look.visible, size) ?? centeredOn({ x: 0, y: 0 }, 1, size)
  const wide = { width: size.width + 2 * MARGIN, height: size.height + 2 * MARGIN }
  const frame: GraphFrame = {
    positions: layout.positions.slice(),
    picture: draw('graph', { ...camera, x: camera.x + MARGIN, y: camera.y + MARGIN }, wide, ratio),
    camera,
    minimap: drawMinimap(ratio),
    isMoving: layout.isMoving(),
  }
  const moved: Transferable[] = [frame.positions.buffer, frame.picture]
  if (frame.minimap) moved.push(frame.minimap.picture)
  self.postMessage(frame, { transfer: moved })
  // For the next frame, so that a large graph shows at once.
  if (!isHurried || stepMs < SLOW_MS) arrange()
}

self.onmessage = ({ data }: MessageEvent<GraphRequest>) => {
  if ('shape' in data) {
    shape = data.shape
    layout = createGraphLayout(shape)
  } else if ('look' in data) {
    look = data.look
  } else if ('hold' in data) {
    layout.hold(data.hold.node, data.hold.x, data.hold.y)
  } else if ('release' in data) {
    layout.release(data.release)
  } else {
    answer(data.frame)
  }
}
