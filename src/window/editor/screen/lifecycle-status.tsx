import { ChevronDown } from 'lucide-react'
import { chooseBucket } from '#core/notes/index.ts'
import { noteLifecycleBucket, type LifecycleOverride, type NoteRecord } from '#core/note-files/index.ts'
import { Dot, Icon, lifecycleBucketColor, lifecycleBucketLabel, showMenu } from '#core/ui/index.ts'

const BUCKETS: readonly LifecycleOverride[] = ['inbox', 'active', 'idle']

export function LifecycleStatusPicker({ selectedNote }: { selectedNote: NoteRecord }) {
  const current = noteLifecycleBucket(selectedNote)
  const others = BUCKETS.filter((bucket) => bucket !== current)
  const entries = others.map((bucket) => ({
    label: `Move to ${lifecycleBucketLabel(bucket)}`,
    run: () => void chooseBucket(selectedNote.path, bucket),
  }))
  return (
    <button
      type="button"
      className="note-status"
      aria-haspopup="menu"
      aria-label={`Status: ${lifecycleBucketLabel(current)}`}
      onClick={(event) => void showMenu(entries, event.currentTarget)}
    >
      <Dot tint={lifecycleBucketColor(current)} />
      <span>{lifecycleBucketLabel(current)}</span>
      <Icon of={ChevronDown} />
    </button>
  )
}
