import { Focus, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { Badge, Button, Dot, IconButton, Segments, Skeleton } from '#core/ui/index.ts'
import { withoutFrontMatter } from '#shared/markdown/index.ts'
import { GRAPH_BUCKET_COLORS } from '../graph/graph-colors.ts'
import type { GraphSelection } from '../graph/note-graph.tsx'
import styles from './panels.module.css'

const MOST_TAGS = 8
const MOST_NEIGHBORS = 12
const PREVIEW_LINES = 3
const PREVIEW_LENGTH = 280

export interface LocalFocus {
  path: string
  hops: number
}

interface GraphNodeInspectorProps {
  selection: GraphSelection
  localFocus: LocalFocus | null
  onClose(): void
  onNeighbor(path: string): void
  onLocalFocus(focus: LocalFocus | null): void
}

export const countedHops = (hops: number) => `${hops} ${hops === 1 ? 'hop' : 'hops'}`

function previewOf(text: string): string {
  const lines = withoutFrontMatter(text).split(/\r?\n/)
  const filled = lines.filter((line) => line.trim()).slice(0, PREVIEW_LINES)
  return filled.join('\n').trim().slice(0, PREVIEW_LENGTH)
}

function Preview({ path }: { path: string }) {
  const [preview, setPreview] = useState<string | null>(null)
  useEffect(() => {
    let isWanted = true
    void notesController
      .read(path)
      .catch(() => null)
      .then((text) => isWanted && setPreview(previewOf(text ?? '')))
    return () => void (isWanted = false)
  }, [path])
  return (
    <section>
      <h3 className="caption">Preview</h3>
      {preview === null ? <Skeleton /> : <p>{preview || 'No content yet.'}</p>}
    </section>
  )
}

function LocalGraph({ path, localFocus, onLocalFocus }: { path: string } & GraphNodeInspectorProps) {
  if (localFocus?.path !== path)
    return (
      <Button icon={Focus} onClick={() => onLocalFocus({ path, hops: 1 })}>
        Show only this neighborhood
      </Button>
    )
  const choices = [1, 2, 3].map((hops) => ({ value: String(hops), label: countedHops(hops) }))
  return (
    <>
      <div className={styles.local}>
        <span role="status">Showing {countedHops(localFocus.hops)} around this note</span>
        <Button kind="plain" onClick={() => onLocalFocus(null)}>
          Show all
        </Button>
      </div>
      <Segments
        label="Hop depth"
        value={String(localFocus.hops)}
        choices={choices}
        onChange={(hops) => onLocalFocus({ path, hops: Number(hops) })}
      />
    </>
  )
}

/** What the graph knows about the chosen note. */
export function GraphNodeInspector(props: GraphNodeInspectorProps) {
  const { selection, onClose, onNeighbor } = props
  const { path, label, bucket, tags, neighbors } = selection
  const listed = neighbors.slice(0, MOST_NEIGHBORS)
  return (
    <aside className={styles.inspector} aria-label="Selected note">
      <header>
        <Dot tint={GRAPH_BUCKET_COLORS[bucket]} />
        <h2 className="cut" data-tip={label}>
          <bdi>{label}</bdi>
        </h2>
        <IconButton icon={X} label="Close panel" onClick={onClose} />
      </header>
      <div className={styles.content}>
        <div className={styles.meta}>
          <Badge>{bucket}</Badge>
          <bdi>{`${neighbors.length.toLocaleString()} ${neighbors.length === 1 ? 'link' : 'links'}`}</bdi>
        </div>
        {tags.length > 0 && (
          <div className={styles.tags}>
            {tags.slice(0, MOST_TAGS).map((tag) => (
              <bdi key={tag}>#{tag}</bdi>
            ))}
          </div>
        )}
        <section>
          <h3 className="caption">Local graph</h3>
          <LocalGraph {...props} path={path} />
        </section>
        <Preview key={path} path={path} />
        {listed.length > 0 && (
          <section>
            <h3 className="caption">Connected ({neighbors.length.toLocaleString()})</h3>
            <div className={styles.neighbors}>
              {listed.map((neighbor) => (
                <button key={neighbor.id} type="button" className="row" onClick={() => onNeighbor(neighbor.id)}>
                  <Dot tint={GRAPH_BUCKET_COLORS[neighbor.bucket]} />
                  <span className="cut">{neighbor.label}</span>
                </button>
              ))}
            </div>
            {neighbors.length > listed.length && (
              <small>
                <bdi>+{(neighbors.length - listed.length).toLocaleString()} more</bdi>
              </small>
            )}
          </section>
        )}
      </div>
      <footer>
        <Button kind="main" onClick={() => notesController.open(path, 'read', true, 'graph_panel')}>
          Open note
        </Button>
      </footer>
    </aside>
  )
}
