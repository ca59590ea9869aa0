import { cameraForAll, centeredOn, type Camera, type Size } from './graph-camera.ts'
import { createGraphLayout, type GraphLayout, type GraphShape } from './graph-layout.ts'
import { drawGraph, type GraphLook } from './graph-picture.ts'

/** What the page wants to see; each one is answered by a frame. */
export interface FrameRequest {
  /** Comes back with the frame. */
  id: number
  /** Null for the one that shows all notes. */
  camera: Camera | null
  size: Size
  ratio: number
  /** Drawn around the picture, so that it can be moved before the next one comes. */
  margin: number
  /** If set, the overview is also drawn. */
  minimap: Size | null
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
  id: number
  positions: Float32Array
  picture: ImageBitmap
  /** The part of the graph that the picture shows. */
  camera: Camera
  margin: number
  minimap: { picture: ImageBitmap; camera: Camera } | null
  isMoving: boolean
  /** The layout's progress, from 0 to 1. */
  progress: number
}

/** In milliseconds. If the layout takes no longer than this for a frame, the graph moves smoothly. */
const QUICK_MS = 7
/** A new graph unfolds in a second, however many frames that has. */
const TICKS_PER_MS = 0.18
/** Beside a note that is dragged, the others follow calmly. */
const HELD_TICKS_PER_MS = 0.06
const SLOW_MS = 30
/** Drawing the overview of a large graph takes as long as the graph itself. */
const MANY_EDGES = 3000
const MINIMAP_EVERY = 1500

let shape: GraphShape
let look: GraphLook
let layout: GraphLayout
let isHeld = false
let tickMs = 0
let lastFrame = 0
let minimapAt = 0
const canvases = { graph: new OffscreenCanvas(1, 1), minimap: new OffscreenCanvas(1, 1) }

function arrange(isHurried: boolean): void {
  if (isHurried && tickMs > SLOW_MS) return void (tickMs *= 0.9)
  const start = performance.now()
  const ticks = Math.min(start - lastFrame, 200) * (isHeld ? HELD_TICKS_PER_MS : TICKS_PER_MS)
  lastFrame = start
  for (let tick = 0; tick < ticks && layout.isMoving(); tick++) {
    const before = performance.now()
    layout.tick()
    tickMs = performance.now() - before
    if (performance.now() - start > QUICK_MS) return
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

function drawMinimap(size: Size, ratio: number): GraphFrame['minimap'] {
  const isDue = shape.sources.length < MANY_EDGES || !layout.isMoving() || performance.now() - minimapAt > MINIMAP_EVERY
  const camera = isDue && cameraForAll(layout.positions, look.visible, size, 15, Infinity)
  if (!camera) return null
  const picture = draw('minimap', camera, size, ratio)
  minimapAt = performance.now()
  return { picture, camera }
}

function answer({ id, camera: wanted, size, ratio, margin, minimap, isHurried }: FrameRequest): void {
  arrange(isHurried)
  const camera = wanted ?? cameraForAll(layout.positions, look.visible, size) ?? centeredOn({ x: 0, y: 0 }, 1, size)
  const wide = { width: size.width + 2 * margin, height: size.height + 2 * margin }
  const frame: GraphFrame = {
    id,
    positions: layout.positions.slice(),
    picture: draw('graph', { ...camera, x: camera.x + margin, y: camera.y + margin }, wide, ratio),
    camera,
    margin,
    minimap: minimap && drawMinimap(minimap, ratio),
    isMoving: layout.isMoving(),
    progress: layout.progress,
  }
  const moved: Transferable[] = [frame.positions.buffer, frame.picture]
  if (frame.minimap) moved.push(frame.minimap.picture)
  self.postMessage(frame, { transfer: moved })
}

self.onmessage = ({ data }: MessageEvent<GraphRequest>) => {
  if ('shape' in data) {
    shape = data.shape
    layout = createGraphLayout(shape)
    isHeld = false
  } else if ('look' in data) {
    look = data.look
  } else if ('hold' in data) {
    isHeld = true
    layout.hold(data.hold.node, data.hold.x, data.hold.y)
  } else if ('release' in data) {
    isHeld = false
    layout.release(data.release)
  } else {
    answer(data.frame)
  }
}
