import type { Camera, Size } from './graph-camera.ts'
import type { GraphShape } from './graph-layout.ts'

/** What the filters and the theme make of a graph. */
export interface GraphLook {
  visible: Uint8Array
  /** For each node the place of its colour. */
  colorOf: Uint8Array
  colors: readonly string[]
  edgeColor: string
  /** Around every node, in themes that outline everything. */
  outline: string | null
}

/** Drawn beyond the edges, so that they don't show while the picture is moved. */
export const MARGIN = 160
export const MINIMAP: Size = { width: 180, height: 140 }

export type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** Drawing more edges in one path takes longer than drawing several paths. */
const EDGES_AT_ONCE = 4000
const BULGE = 0.08
const MOST_BULGE = 22

/**
 * From far away nodes would vanish, and from nearby hide everything: they grow more slowly than the rest. Thousands of
 * them have to shrink with it, or they would fill the screen.
 */
export function radiusOnScreen(radius: number, k: number, count: number): number {
  const crowd = Math.min(1, Math.max(0, (Math.log10(count) - 2.5) / 1.5))
  return radius * k ** (k < 1 ? 0.5 + 0.45 * crowd : 0.5)
}

/** Adds an edge to the path, slightly bent so that edges along one line stay apart. */
export function traceEdge(context: Context, x1: number, y1: number, x2: number, y2: number, k: number): void {
  context.moveTo(x1, y1)
  const [dx, dy] = [x2 - x1, y2 - y1]
  const length = Math.hypot(dx, dy) || 1
  const bulge = Math.min(BULGE * length, MOST_BULGE * k)
  if (bulge < 1) return context.lineTo(x2, y2)
  const [middleX, middleY] = [(x1 + x2) / 2, (y1 + y2) / 2]
  context.quadraticCurveTo(middleX - (dy / length) * bulge, middleY + (dx / length) * bulge, x2, y2)
}

interface Scene {
  shape: GraphShape
  look: GraphLook
  size: Size
  k: number
  /** x and y of each node on the screen. */
  places: Float32Array
  /** Nodes are dots, and lines are as thin as can be. */
  isOverview: boolean
}

function drawEdges(context: Context, { shape, look, size, k, places, isOverview }: Scene): void {
  const { sources, targets, firstImplicit } = shape
  const { visible } = look
  const isBeside = (one: number, other: number, end: number) => (one < 0 && other < 0) || (one > end && other > end)
  context.strokeStyle = look.edgeColor
  // The more edges there are, the more transparent they get. Otherwise they would cover the whole background.
  context.globalAlpha = Math.min(1, Math.sqrt(2000 / sources.length))
  context.lineWidth = isOverview ? 0.4 : look.outline ? 1.4 : 0.9
  const trace = (from: number, to: number) => {
    for (let start = from; start < to; start += EDGES_AT_ONCE) {
      context.beginPath()
      for (let edge = start; edge < Math.min(to, start + EDGES_AT_ONCE); edge++) {
        const [source, target] = [sources[edge]!, targets[edge]!]
        if (!visible[source] || !visible[target]) continue
        const [x1, y1] = [places[2 * source]!, places[2 * source + 1]!]
        const [x2, y2] = [places[2 * target]!, places[2 * target + 1]!]
        if (isBeside(x1, x2, size.width) || isBeside(y1, y2, size.height)) continue
        traceEdge(context, x1, y1, x2, y2, k)
      }
      context.stroke()
    }
  }
  trace(0, firstImplicit)
  context.setLineDash([3, 4])
  trace(firstImplicit, sources.length)
  context.setLineDash([])
  context.globalAlpha = 1
}

function drawNodes(context: Context, { shape, look, size, k, places, isOverview }: Scene): void {
  const { visible, colorOf, colors, outline } = look
  const paths = new Map<number, Path2D>()
  // Many of them would fill the overview.
  const dot = Math.min(1.2, 50 / Math.sqrt(visible.length))
  for (let node = 0; node < visible.length; node++) {
    const [x, y] = [places[2 * node]!, places[2 * node + 1]!]
    const radius = isOverview ? dot : radiusOnScreen(shape.radii[node]!, k, visible.length)
    const isOutside = x < -radius || y < -radius || x > size.width + radius || y > size.height + radius
    if (!visible[node] || isOutside) continue
    let path = paths.get(colorOf[node]!)
    if (!path) paths.set(colorOf[node]!, (path = new Path2D()))
    if (radius < 1.2) {
      path.rect(x - radius, y - radius, 2 * radius, 2 * radius)
      continue
    }
    path.moveTo(x + radius, y)
    path.arc(x, y, radius, 0, 2 * Math.PI)
  }
  for (const [color, path] of paths) {
    context.fillStyle = colors[color]!
    context.fill(path)
    if (!outline || isOverview) continue
    context.strokeStyle = outline
    context.lineWidth = 1
    context.stroke(path)
  }
}

/** The whole graph without names, and without what is in focus. */
export function drawGraph(
  context: Context,
  shape: GraphShape,
  look: GraphLook,
  positions: Float32Array,
  { x, y, k }: Camera,
  size: Size,
  isOverview = false,
): void {
  const places = positions.map((value, at) => value * k + (at % 2 ? y : x))
  const scene = { shape, look, size, k, places, isOverview }
  drawEdges(context, scene)
  drawNodes(context, scene)
}
