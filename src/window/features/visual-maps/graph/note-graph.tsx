import { Waypoints } from 'lucide-react'
import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type PointerEvent,
  type Ref,
} from 'react'
import type { LifecycleOverride } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { EmptyState } from '#core/ui/index.ts'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'
import { uiController } from '#core/workspace/index.ts'
import type { Point } from './graph-camera.ts'
import { GRAPH_BUCKET_COLORS, type GraphColorMode } from './graph-colors.ts'
import {
  applyGraphFilters,
  focusOn,
  type GraphData,
  type GraphFilters,
  type GraphNode,
  type GraphStats,
} from './graph-model.ts'
import { createGraphScene, type GraphHit, type GraphScene } from './graph-scene.ts'
import { useGraphData } from './use-graph-data.ts'
import styles from './graph.module.css'

const CLICK = 4

export interface GraphSelection {
  path: string
  label: string
  bucket: LifecycleOverride
  tags: readonly string[]
  neighbors: readonly GraphNode[]
}

export interface NoteGraphHandle {
  zoomIn(): void
  zoomOut(): void
  fitView(): void
  focusNode(path: string): void
}

interface NoteGraphProps extends GraphFilters {
  ref: Ref<NoteGraphHandle>
  isShown: boolean
  showImplicit: boolean
  colorBy: GraphColorMode
  selectedPath: string | null
  onStats(stats: GraphStats): void
  onSelect(selection: GraphSelection | null): void
}

const selectionOf = ({ data, place }: GraphHit): GraphSelection => {
  const { id: path, label, bucket, tags } = data.allNodes[place]!
  return {
    path,
    label,
    bucket,
    tags,
    neighbors: focusOn(data, place).neighbors.map((neighbor) => data.allNodes[neighbor]!),
  }
}

const pointIn = ({ currentTarget, clientX, clientY }: { currentTarget: Element; clientX: number; clientY: number }) => {
  const { left, top } = currentTarget.getBoundingClientRect()
  return { x: clientX - left, y: clientY - top }
}

const Tooltip = ({ node, at }: { node: GraphNode; at: Point }) => (
  <div className={styles.tip} style={{ left: at.x + 14, top: at.y + 14 }}>
    <b>{node.label}</b>
    <span>{`${node.linkCount} ${node.linkCount === 1 ? 'link' : 'links'}`}</span>
    <i className="dot" style={{ background: GRAPH_BUCKET_COLORS[node.bucket] }} />
    <span className={styles.bucket}>{node.bucket}</span>
  </div>
)

/** Shows all notes and the links between them. */
export function NoteGraph(props: NoteGraphProps) {
  const { ref, isShown, showImplicit, colorBy, selectedPath } = props
  const { bucketFilter, searchQuery, focalPath, focalHops, hideOrphans } = props
  const canvas = useRef<HTMLCanvasElement>(null)
  const minimap = useRef<HTMLCanvasElement>(null)
  const scene = useRef<GraphScene>(null)
  const hasDragged = useRef(false)
  const data = useGraphData(showImplicit)
  const [isMoving, setMoving] = useState(true)
  const [hovered, setHovered] = useState<{ node: GraphNode; at: Point } | null>(null)

  useEffect(() => {
    const shown = createGraphScene({
      canvas: canvas.current!,
      minimap: minimap.current!,
      onMoving: setMoving,
      onError: (message) => uiController.showToast(`The graph could not be drawn: ${message}`, 'error'),
    })
    scene.current = shown
    return () => shown.close()
  }, [])

  const stats = useMemo(
    () => data && applyGraphFilters(data, { bucketFilter, searchQuery, focalPath, focalHops, hideOrphans }),
    [data, bucketFilter, searchQuery, focalPath, focalHops, hideOrphans],
  )
  const filtered = useEffectEvent(props.onStats)
  useEffect(() => {
    if (!data || !stats) return
    scene.current!.show(data)
    filtered(stats)
  }, [data, stats])
  // The chosen note may have other links by now, or be gone.
  const renewSelection = useEffectEvent((latest: GraphData) => {
    if (selectedPath === null) return
    const place = latest.allNodes.findIndex(({ id }) => id === selectedPath)
    props.onSelect(place < 0 ? null : selectionOf({ data: latest, place }))
  })
  useEffect(() => {
    if (data) renewSelection(data)
  }, [data])
  useEffect(() => scene.current!.setColorBy(colorBy), [colorBy])
  useEffect(() => scene.current!.select(selectedPath), [selectedPath])

  const pressKey = useEffectEvent((event: KeyboardEvent) => {
    if (!isShown || event.defaultPrevented) return
    if (event.key === 'Escape') props.onSelect(null)
    if (event.key !== ' ' || document.activeElement !== document.body) return
    event.preventDefault()
    scene.current!.fitView()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => pressKey(event)
    addEventListener('keydown', listen)
    return () => removeEventListener('keydown', listen)
  }, [])
  useEffect(() => {
    const element = canvas.current!
    // React listens to the wheel without the right to keep the page from zooming.
    const zoom = (event: WheelEvent) => {
      event.preventDefault()
      const lines = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 25 : 1
      const speed = event.ctrlKey ? 0.02 : 0.002
      scene.current!.zoom(2 ** (-event.deltaY * lines * speed), { x: event.offsetX, y: event.offsetY })
    }
    element.addEventListener('wheel', zoom, { passive: false })
    return () => element.removeEventListener('wheel', zoom)
  }, [])

  useImperativeHandle(
    ref,
    () => ({
      zoomIn: () => scene.current!.zoomBy(1.5),
      zoomOut: () => scene.current!.zoomBy(0.67),
      fitView: () => scene.current!.fitView(),
      focusNode: (path) => scene.current!.focusNode(path),
    }),
    [],
  )

  function hover(event: PointerEvent<HTMLCanvasElement>) {
    if (event.buttons) return
    const at = pointIn(event)
    const hit = scene.current!.hitTest(at)
    event.currentTarget.style.cursor = hit ? 'pointer' : 'grab'
    scene.current!.hover(hit?.place ?? null)
    setHovered(hit && { node: hit.data.allNodes[hit.place]!, at })
  }
  function leave() {
    scene.current!.hover(null)
    setHovered(null)
  }

  function press(event: PointerEvent<HTMLCanvasElement>) {
    const shown = scene.current!
    const start = pointIn(event)
    const hit = shown.hitTest(start)
    const path = hit?.data.allNodes[hit.place]!.id
    const [offsetX, offsetY] = [event.clientX - start.x, event.clientY - start.y]
    let last = start
    hasDragged.current = false
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    setHovered(null)
    const move = ({ clientX, clientY }: globalThis.PointerEvent) => {
      const at = { x: clientX - offsetX, y: clientY - offsetY }
      hasDragged.current ||= Math.hypot(at.x - start.x, at.y - start.y) >= CLICK
      if (!hasDragged.current) return
      if (path === undefined) shown.pan(at.x - last.x, at.y - last.y)
      else shown.drag(path, at)
      last = at
    }
    followPointer(event, move, () => shown.drop())
  }

  const pressed = (event: { currentTarget: Element; clientX: number; clientY: number }) => {
    const hit = hasDragged.current ? null : scene.current!.hitTest(pointIn(event))
    return hit && selectionOf(hit)
  }
  const isLocal = focalPath !== null

  return (
    <div className={styles.graph}>
      <canvas
        ref={canvas}
        role="img"
        aria-label={`Graph of ${(stats?.nodes ?? 0).toLocaleString()} notes`}
        aria-busy={isMoving && data?.allNodes.length !== 0}
        onPointerMove={hover}
        onPointerLeave={leave}
        onPointerDown={press}
        onClick={(event) => {
          if (hasDragged.current) return
          const selection = pressed(event)
          if (selection) trackEvent('graph_node_clicked', { compact: false, local: isLocal })
          props.onSelect(selection)
        }}
        onDoubleClick={(event) => {
          const selection = pressed(event)
          if (!selection) return
          trackEvent('graph_node_opened', { local: isLocal })
          notesController.open(selection.path, 'read', true, 'graph')
        }}
      />
      <canvas ref={minimap} className={styles.minimap} aria-hidden />
      {data && stats?.nodes === 0 && (
        <div className={styles.nothing}>
          {data.allNodes.length === 0 ? (
            <EmptyState icon={Waypoints} title="A quiet vault">
              Capture a few notes and link them with [[wikilinks]] to see your constellation form.
            </EmptyState>
          ) : (
            <EmptyState icon={Waypoints} title="Nothing matches">
              Loosen the filters or clear the search to see notes again.
            </EmptyState>
          )}
        </div>
      )}
      {hovered && !selectedPath && <Tooltip {...hovered} />}
    </div>
  )
}
