import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type Simulation,
  type SimulationNodeDatum,
} from 'd3-force'

/** The graph as plain numbers, which a worker receives quickly. Nodes and edges are known by their places. */
export interface GraphShape {
  radii: Float32Array
  /** x and y of each node; NaN for a node without a place. */
  positions: Float32Array
  sources: Uint32Array
  targets: Uint32Array
  /** The edges from this place on are dashed. */
  firstImplicit: number
  /** How many nodes the filters leave. */
  visibleCount: number
}

export interface GraphLayout {
  readonly positions: Float32Array
  isMoving(): boolean
  tick(): void
  /** Holds a node at a place, and wakes up those around it. */
  hold(node: number, x: number, y: number): void
  release(node: number): void
}

/** Large graphs are held together by more links, and would push each other apart for minutes. */
function repulsionOf(nodes: number): number {
  if (nodes > 300) return -160
  return nodes > 120 ? -240 : -360
}

/** New nodes start near the middle. Thousands would be slow to find their way out of there. */
const startRange = (nodes: number) => (nodes > 1000 ? 14 * Math.sqrt(nodes) : 40)

/** Arranges the notes around the point 0, 0. */
export function createGraphLayout(shape: GraphShape): GraphLayout {
  const { radii, sources, targets, visibleCount } = shape
  const positions = shape.positions.slice()
  const range = startRange(radii.length)
  const linkCounts = new Uint32Array(radii.length)
  const links = Array.from(sources, (source, at) => ({ source, target: targets[at]! }))
  for (const { source, target } of links) {
    linkCounts[source]!++
    linkCounts[target]!++
  }
  let isFirst = true
  const nodes = Array.from(radii, (_, at): SimulationNodeDatum => {
    const [x, y] = [positions[2 * at]!, positions[2 * at + 1]!]
    if (Number.isNaN(x)) return { x: (2 * Math.random() - 1) * range, y: (2 * Math.random() - 1) * range }
    isFirst = false
    return { x, y }
  })
  const repulsion = repulsionOf(visibleCount || radii.length)
  const simulation: Simulation<SimulationNodeDatum, undefined> = forceSimulation(nodes)
    .stop()
    .force('link', forceLink(links).distance(200).strength(0.18))
    .force(
      'charge',
      forceManyBody()
        .strength((_, at) => (linkCounts[at] ? repulsion : -90))
        .distanceMax(900),
    )
    .force('x', forceX(0).strength(0.035))
    .force('y', forceY(0).strength(0.035))
    .force(
      'collision',
      forceCollide((_, at) => radii[at]! + 10),
    )
    // What has a place already must not scatter.
    .alphaDecay(isFirst ? 0.035 : 0.08)

  function store(): void {
    nodes.forEach(({ x, y }, at) => {
      positions[2 * at] = x!
      positions[2 * at + 1] = y!
    })
  }
  store()

  return {
    positions,
    isMoving: () => Math.max(simulation.alpha(), simulation.alphaTarget()) > simulation.alphaMin(),
    tick() {
      simulation.tick()
      store()
    },
    hold(node, x, y) {
      Object.assign(nodes[node]!, { fx: x, fy: y })
      simulation.alphaTarget(0.25)
    },
    release(node) {
      Object.assign(nodes[node]!, { fx: null, fy: null })
      simulation.alphaTarget(0)
    },
  }
}
