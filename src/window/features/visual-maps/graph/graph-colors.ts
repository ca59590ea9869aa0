import type { LifecycleOverride } from '#core/note-files/index.ts'
import type { GraphNode } from './graph-model.ts'

export type GraphColorMode = 'lifecycle' | 'tag'

export const GRAPH_BUCKET_COLORS: Record<LifecycleOverride, string> = {
  inbox: 'var(--accent-amber)',
  active: 'var(--success)',
  idle: 'var(--text-3)',
}

const GRAPH_TAG_PALETTE = [
  '#a78bfa',
  '#60a5fa',
  '#34d399',
  '#f472b6',
  '#fbbf24',
  '#22d3ee',
  '#fb7185',
  '#a3e635',
  '#c084fc',
  '#facc15',
].map((color) => `oklch(from ${color} clamp(var(--l-min), l, var(--l-max)) c h)`)

const NODE_COLORS = [...Object.values(GRAPH_BUCKET_COLORS), ...GRAPH_TAG_PALETTE]
const paler = (color: string) => `color-mix(in srgb, ${color} 70%, var(--paper))`

/** All colours of nodes, as CSS with the theme's tokens. The colours of notes without links come last. */
export const GRAPH_COLORS: readonly string[] = [...NODE_COLORS, ...NODE_COLORS.map(paler)]
const BUCKETS = Object.keys(GRAPH_BUCKET_COLORS)

/** For each node the place of its colour in `GRAPH_COLORS`. */
export function graphNodeColors(nodes: readonly GraphNode[], colorBy: GraphColorMode): Uint8Array {
  const clusters = new Map<string, number>()
  const colors = new Uint8Array(nodes.length)
  nodes.forEach(({ cluster, bucket, isOrphan }, place) => {
    const first = isOrphan ? NODE_COLORS.length : 0
    if (colorBy === 'lifecycle' || cluster === null) return void (colors[place] = first + BUCKETS.indexOf(bucket))
    if (!clusters.has(cluster)) clusters.set(cluster, clusters.size)
    colors[place] = first + BUCKETS.length + (clusters.get(cluster)! % GRAPH_TAG_PALETTE.length)
  })
  return colors
}
