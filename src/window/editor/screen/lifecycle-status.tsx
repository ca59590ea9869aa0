import { ChevronDown } from 'lucide-react'
import { notesController } from '#core/controllers/index.ts'
import type { LifecycleOverride, NoteRecord } from '#core/services/index.ts'
import { Dot, Icon, showMenu } from '#core/ui/index.ts'

const DAY_MS = 86_400_000
/** So soon after its creation, a capture counts as not touched since. */
const CAPTURE_MS = 2000

const buckets = {
  inbox: { label: 'Inbox', tint: 'var(--accent-amber)' },
  active: { label: 'Active', tint: 'var(--success)' },
  idle: { label: 'Idle', tint: 'var(--text-3)' },
} as const satisfies Record<LifecycleOverride, object>

type NoteAge = Pick<NoteRecord, 'created' | 'modified' | 'quick_capture' | 'lifecycle_override'>

/** Where a note stands between its capture and being forgotten. */
export function noteLifecycleBucket(note: NoteAge, thresholdDays = 5, now = Date.now()): LifecycleOverride {
  const { lifecycle_override: chosen } = note
  if (chosen === 'inbox' || chosen === 'idle') return chosen
  if (note.quick_capture && Math.abs(+note.modified - +note.created) <= CAPTURE_MS) return 'inbox'
  return Math.floor((now - +note.modified) / DAY_MS) <= thresholdDays ? 'active' : 'idle'
}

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
