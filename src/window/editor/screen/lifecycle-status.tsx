import { ChevronDown } from 'lucide-react'
import { notesController } from '#core/notes/index.ts'
import { noteLifecycleBucket, type LifecycleOverride, type NoteRecord } from '#core/note-files/index.ts'
import { Dot, Icon, showMenu } from '#core/ui/index.ts'

const buckets = {
  inbox: { label: 'Inbox', tint: 'var(--accent-amber)' },
  active: { label: 'Active', tint: 'var(--success)' },
  idle: { label: 'Idle', tint: 'var(--text-3)' },
} as const satisfies Record<LifecycleOverride, object>

export function LifecycleStatusPicker({ selectedNote }: { selectedNote: NoteRecord }) {
  const current = noteLifecycleBucket(selectedNote)
  const others = (Object.keys(buckets) as LifecycleOverride[]).filter((bucket) => bucket !== current)
  const entries = others.map((bucket) => ({
    label: `Move to ${buckets[bucket].label}`,
    run: () => void notesController.moveToBucket(selectedNote.path, bucket),
  }))
  return (
    <button
      type="button"
      className="note-status"
      aria-haspopup="menu"
      aria-label={`Status: ${buckets[current].label}`}
      onClick={(event) => void showMenu(entries, event.currentTarget)}
    >
      <Dot tint={buckets[current].tint} />
      {buckets[current].label}
      <Icon of={ChevronDown} />
    </button>
  )
}
