import { ArrowLeft, Maximize, SlidersHorizontal, Waypoints, ZoomIn, ZoomOut } from 'lucide-react'
import { useRef, useState } from 'react'
import { displayName } from '#core/note-files/note-titles.ts'
import { Button, IconButton, Segments, ViewHeader } from '#core/ui/index.ts'
import { ActivityHeatmap } from './activity/activity-heatmap.tsx'
import type { GraphStats } from './graph/graph-model.ts'
import { NoteGraph, type GraphSelection, type NoteGraphHandle } from './graph/note-graph.tsx'
import { GraphHints } from './panels/graph-hints.tsx'
import { countedHops, GraphNodeInspector, type LocalFocus } from './panels/graph-node-inspector.tsx'
import { GraphSettingsPopover, type GraphOptions } from './panels/graph-settings-popover.tsx'
import styles from './visual-maps.module.css'

const OPTIONS: GraphOptions = {
  bucketFilter: new Set(),
  searchQuery: '',
  showImplicit: false,
  hideOrphans: false,
  colorBy: 'lifecycle',
}

type Tab = 'graph' | 'activity'
const TABS: { value: Tab; label: string }[] = [
  { value: 'graph', label: 'Graph' },
  { value: 'activity', label: 'Activity' },
]

const LocalChip = ({ focus, onLeave }: { focus: LocalFocus; onLeave(): void }) => (
  <div className={`pill ${styles.chip}`}>
    <IconButton icon={ArrowLeft} label="Back to all notes" small turns onClick={onLeave} />
    <b className="cut">{displayName(focus.path) || 'note'}</b>
    <bdi>{countedHops(focus.hops)}</bdi>
  </div>
)

function GraphTab({ isShown, onStats }: { isShown: boolean; onStats(stats: GraphStats): void }) {
  const graph = useRef<NoteGraphHandle>(null)
  const [options, setOptions] = useState(OPTIONS)
  const [selection, setSelection] = useState<GraphSelection | null>(null)
  const [localFocus, setLocalFocus] = useState<LocalFocus | null>(null)
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const clearSelection = () => setSelection(null)
  return (
    <div className={styles.map} hidden={!isShown}>
      <NoteGraph
        ref={graph}
        isShown={isShown}
        {...options}
        focalPath={localFocus?.path ?? null}
        focalHops={localFocus?.hops ?? 1}
        selectedPath={selection?.path ?? null}
        onStats={onStats}
        onSelect={setSelection}
      />
      {localFocus ? <LocalChip focus={localFocus} onLeave={() => setLocalFocus(null)} /> : <GraphHints />}
      <div className={styles.dock} role="toolbar" aria-label="Graph">
        <Button
          kind="plain"
          icon={SlidersHorizontal}
          aria-expanded={opener !== null}
          onClick={({ currentTarget }) => setOpener(opener ? null : currentTarget)}
        >
          Display
        </Button>
        <i />
        <IconButton icon={ZoomOut} label="Zoom out" data-repeats onClick={() => graph.current!.zoomOut()} />
        <IconButton icon={ZoomIn} label="Zoom in" data-repeats onClick={() => graph.current!.zoomIn()} />
        <IconButton icon={Maximize} label="Fit all (Space)" onClick={() => graph.current!.fitView()} />
      </div>
      {opener && (
        <GraphSettingsPopover
          opener={opener}
          options={options}
          onChange={setOptions}
          onClose={() => setOpener(null)}
          onEscape={clearSelection}
        />
      )}
      {selection && (
        <GraphNodeInspector
          selection={selection}
          localFocus={localFocus}
          onClose={clearSelection}
          onNeighbor={(path) => graph.current!.focusNode(path)}
          onLocalFocus={setLocalFocus}
        />
      )}
    </div>
  )
}

export default function VisualMaps() {
  const [tab, setTab] = useState<Tab>('graph')
  /** Null until the notes have been read. */
  const [stats, setStats] = useState<GraphStats | null>(null)
  const [nodes, edges] = [stats?.nodes, stats?.edges].map((count) => count?.toLocaleString())
  return (
    <div className={styles.page}>
      <ViewHeader title="Visual Maps" icon={Waypoints}>
        {tab === 'graph' && stats && (
          <bdi className={styles.stats} data-tip={`${nodes} notes, ${edges} links`}>
            {nodes} notes · {edges} links
          </bdi>
        )}
        <Segments<Tab> label="View" value={tab} choices={TABS} onChange={setTab} />
      </ViewHeader>
      <GraphTab isShown={tab === 'graph'} onStats={setStats} />
      {tab === 'activity' && (
        <div className={styles.activity}>
          <ActivityHeatmap />
        </div>
      )}
    </div>
  )
}
