import { Search } from 'lucide-react'
import type { Dispatch, ReactNode, SetStateAction } from 'react'
import type { LifecycleOverride } from '#core/note-files/index.ts'
import { Button, Dot, Popover, Switch, TextField } from '#core/ui/index.ts'
import { GRAPH_BUCKET_COLORS, type GraphColorMode } from '../graph/graph-colors.ts'
import styles from './panels.module.css'

export interface GraphOptions {
  bucketFilter: ReadonlySet<LifecycleOverride>
  searchQuery: string
  showImplicit: boolean
  hideOrphans: boolean
  colorBy: GraphColorMode
}

interface GraphSettingsPopoverProps {
  opener: HTMLElement
  options: GraphOptions
  onChange: Dispatch<SetStateAction<GraphOptions>>
  onClose(): void
  /** Escape also ends what is selected in the graph. */
  onEscape(): void
}

const BUCKETS = ['inbox', 'active', 'idle'] as const

interface ChoiceRowProps {
  label: string
  hint: string
  children: ReactNode
}

const ChoiceRow = ({ label, hint, children }: ChoiceRowProps) => (
  <label className={styles.choice}>
    {children}
    <span>
      {label}
      <small>{hint}</small>
    </span>
  </label>
)

export function GraphSettingsPopover({ opener, options, onChange, onClose, onEscape }: GraphSettingsPopoverProps) {
  const { bucketFilter, searchQuery, showImplicit, hideOrphans, colorBy } = options
  const change = (changes: Partial<GraphOptions>) => onChange((old) => ({ ...old, ...changes }))
  const toggleBucket = (bucket: LifecycleOverride) =>
    change({ bucketFilter: bucketFilter.symmetricDifference(new Set([bucket])) })
  const colorRow = (value: GraphColorMode, label: string, hint: string) => (
    <ChoiceRow label={label} hint={hint}>
      <input
        type="radio"
        name="graph-color"
        className={styles.radio}
        aria-label={label}
        checked={colorBy === value}
        onChange={() => change({ colorBy: value })}
      />
    </ChoiceRow>
  )
  return (
    <Popover opener={opener} label="Graph settings" className={styles.settings} onClose={onClose}>
      <div onKeyDown={(event) => event.key === 'Escape' && onEscape()}>
        <header>
          <h3 className="caption">Filter</h3>
          {(bucketFilter.size > 0 || searchQuery.trim()) && (
            <Button kind="plain" onClick={() => change({ bucketFilter: new Set(), searchQuery: '' })}>
              Clear
            </Button>
          )}
        </header>
        <TextField
          label="Search notes and tags"
          icon={Search}
          placeholder="Search notes & tags..."
          value={searchQuery}
          data-first
          onChange={(text) => change({ searchQuery: text })}
        />
        <div className={styles.buckets}>
          {BUCKETS.map((bucket) => (
            <button
              key={bucket}
              type="button"
              className="chip"
              aria-pressed={bucketFilter.has(bucket)}
              onClick={() => toggleBucket(bucket)}
            >
              <Dot tint={GRAPH_BUCKET_COLORS[bucket]} />
              {bucket}
            </button>
          ))}
        </div>
        <h3 className="caption">Show</h3>
        <ChoiceRow label="Orphans" hint="Notes with no links">
          <Switch label="Orphans" checked={!hideOrphans} onChange={(shown) => change({ hideOrphans: !shown })} />
        </ChoiceRow>
        <ChoiceRow label="Shared-tag links" hint="Connect notes that share a tag">
          <Switch
            label="Shared-tag links"
            checked={showImplicit}
            onChange={(shown) => change({ showImplicit: shown })}
          />
        </ChoiceRow>
        <h3 className="caption">Color by</h3>
        {colorRow('lifecycle', 'Lifecycle', 'Inbox / active / idle')}
        {colorRow('tag', 'Tag', 'Group by primary tag')}
      </div>
    </Popover>
  )
}
