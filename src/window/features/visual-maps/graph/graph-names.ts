import type { Camera, Size } from './graph-camera.ts'
import { drawGlow } from './graph-glow.ts'
import { graphNodeRadius, type GraphData, type GraphFocus } from './graph-model.ts'
import { radiusOnScreen, traceEdge } from './graph-picture.ts'
import type { GraphTheme } from './graph-theme.ts'

/** The zoom from which all notes are named, and the one at which the names are fully there. */
const NAMED_FROM = 1.6
const NAMED_AT = 2.4
const LONGEST_NAME = 28
const MOST_NAMES = 200
/** More glowing neighbours would look like a single cloud, and take long to draw. */
const MOST_GLOWS = 200
const GAP = 5
/** How far the ring around the focus reaches beyond its node. */
const RING = 5
/** Behind a name. A solid one would cut its shape out of the light around the nodes. */
const PLATE_OPACITY = 0.7

export interface View {
  context: CanvasRenderingContext2D
  data: GraphData
  positions: Float32Array
  colorOf: Uint8Array
  theme: GraphTheme
  camera: Camera
  size: Size
}

const isInView = ([x, y]: readonly [number, number], { width, height }: Size) =>
  x > 0 && y > 0 && x < width && y < height

const placeIn = ({ positions, camera: { x, y, k } }: View, node: number): [number, number] => [
  positions[2 * node]! * k + x,
  positions[2 * node + 1]! * k + y,
]
const radiusIn = ({ data, camera }: View, node: number) =>
  radiusOnScreen(graphNodeRadius(data.allNodes[node]!), camera.k, data.allNodes.length)

const disc = (context: CanvasRenderingContext2D, x: number, y: number, radius: number, color: string) => {
  context.fillStyle = color
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fill()
}

interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

/** Draws names where there is room for them, the first ones first, and never over a node in focus. */
function createNames(view: View, lit: readonly number[]) {
  const { context, theme, data, size } = view
  let free = MOST_NAMES
  const taken: Box[] = []
  for (const node of lit) {
    const [[x, y], radius] = [placeIn(view, node), radiusIn(view, node)]
    if (data.allNodes[node]!.visible)
      taken.push({ left: x - radius, right: x + radius, top: y - radius, bottom: y + radius })
  }
  context.textAlign = 'center'
  context.textBaseline = 'top'
  const isFree = (box: Box) =>
    taken.every(
      ({ left, right, top, bottom }) => box.right < left || box.left > right || box.bottom < top || box.top > bottom,
    )
  return (node: number, opacity: number, isChosen = false): void => {
    const [x, middle] = placeIn(view, node)
    if (free === 0 || !data.allNodes[node]!.visible || !isInView([x, middle], size)) return
    const y = middle + radiusIn(view, node) + GAP + (isChosen ? RING : 0)
    const { label } = data.allNodes[node]!
    const text =
      label.length > LONGEST_NAME ? `${label.slice(0, LONGEST_NAME - 1).replace(/[\uD800-\uDBFF]$/, '')}…` : label
    const height = isChosen ? 13 : 12
    context.font = `${isChosen ? 650 : 500} ${height}px ${theme.font}`
    const half = context.measureText(text).width / 2 + 4
    const box = { left: x - half, right: x + half, top: y - 2, bottom: y + height + 2 }
    if (!isFree(box)) return
    taken.push(box)
    free--
    context.globalAlpha = PLATE_OPACITY * opacity
    context.fillStyle = theme.paper
    context.fillRect(box.left, box.top, 2 * half, height + 4)
    context.globalAlpha = opacity
    context.fillStyle = theme.text
    context.fillText(text, x, y)
    context.globalAlpha = 1
  }
}

function drawLitEdges(view: View, { edges }: GraphFocus): void {
  const { context, data, camera, theme } = view
  context.strokeStyle = theme.litEdge
  context.lineWidth = 1.1
  for (const type of ['wikilink', 'implicit']) {
    context.setLineDash(type === 'implicit' ? [3, 4] : [])
    context.beginPath()
    for (const edge of edges)
      if (edge.type === type && data.allNodes[edge.source]!.visible && data.allNodes[edge.target]!.visible)
        traceEdge(context, ...placeIn(view, edge.source), ...placeIn(view, edge.target), camera.k)
    context.stroke()
  }
  context.setLineDash([])
}

function drawGlows(view: View, { place, neighbors }: GraphFocus, fade: number): void {
  const { context, data, theme, colorOf } = view
  const glow = (node: number, size: number, opacity: number) => {
    if (!data.allNodes[node]!.visible) return
    context.globalAlpha = opacity * fade
    drawGlow(context, ...placeIn(view, node), size * radiusIn(view, node), theme.nodes[colorOf[node]!]!)
  }
  if (neighbors.length <= MOST_GLOWS) for (const node of neighbors) glow(node, 1, 0.7)
  glow(place, 1.4, 1)
  context.globalAlpha = fade
}

/** The focus with its neighbours in full colour, and the names: all that lies above the picture of the graph. */
export function drawNames(view: View, focus: GraphFocus | null, fade: number): void {
  const { context, data, camera, theme, colorOf } = view
  const around = focus?.neighbors ?? []
  const name = createNames(view, around)
  if (focus) {
    const { place } = focus
    context.globalAlpha = fade
    drawLitEdges(view, focus)
    drawGlows(view, focus, fade)
    for (const node of [...around, place]) {
      if (!data.allNodes[node]!.visible) continue
      const [x, y] = placeIn(view, node)
      const radius = radiusIn(view, node)
      if (node === place) {
        disc(context, x, y, radius + RING, theme.accent)
        disc(context, x, y, radius + 3, theme.paper)
      } else disc(context, x, y, radius + 1.5, theme.paper)
      disc(context, x, y, radius, theme.nodes[colorOf[node]!]!)
    }
    name(place, fade, true)
    for (const node of around) name(node, 0.92 * fade)
  }
  const opacity = 0.78 * Math.min(1, (camera.k - NAMED_FROM) / (NAMED_AT - NAMED_FROM))
  if (opacity <= 0) return
  const dimmed = opacity * (1 - 0.64 * fade)
  const inView: number[] = []
  for (let node = 0; node < data.allNodes.length; node++)
    if (isInView(placeIn(view, node), view.size)) inView.push(node)
  const weight = (node: number) => data.allNodes[node]!.linkCount
  for (const node of inView.sort((one, other) => weight(other) - weight(one))) name(node, dimmed)
}
