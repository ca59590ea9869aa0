import type { LifecycleOverride, NoteRecord } from '#core/note-files/index.ts'
import { daysSinceCreated } from './note-age.ts'

export interface LifecycleSection {
  key: string
  title: string
  notes: NoteRecord[]
}

type Name = readonly [key: string, title: string]

const SECTIONS = {
  inbox: [
    ['voice', 'Voice memos'],
    ['untitled', 'Untitled'],
    ['captures', 'Captures'],
  ],
  active: [
    ['pinned', 'Pinned'],
    ['today', 'Today'],
    ['yesterday', 'Yesterday'],
    ['thisweek', 'This week'],
  ],
  idle: [
    ['this-month', 'This month'],
    ['last-month', 'Last month'],
    ['older', '2+ months ago'],
  ],
} as const satisfies Record<LifecycleOverride, readonly Name[]>

const SOUND = /\.(?:m4a|mp3|wav|aac|ogg|flac|webm|opus)$/i

export const isUntitled = ({ name }: NoteRecord): boolean => /^untitled/i.test(name)

function sectionOfAge(days: number): string {
  if (days === 0) return 'today'
  return days <= 2 ? 'yesterday' : 'thisweek'
}

function sectionOfMonth({ modified, created }: NoteRecord, now: Date): string {
  const time = +(modified || created)
  if (time >= +new Date(now.getFullYear(), now.getMonth())) return 'this-month'
  return time >= +new Date(now.getFullYear(), now.getMonth() - 1) ? 'last-month' : 'older'
}

interface Known {
  bookmarks: readonly string[]
  /** Paths of notes without content. */
  empty: ReadonlySet<string>
  now?: Date
}

/** The sections that have notes; in each, the notes keep their order. */
export function groupLifecycleNotes(
  bucket: LifecycleOverride,
  notes: readonly NoteRecord[],
  { bookmarks, empty, now = new Date() }: Known,
): LifecycleSection[] {
  const bookmarked = new Set(bookmarks)
  const keyOf = {
    inbox(note: NoteRecord) {
      if (SOUND.test(note.name)) return 'voice'
      return empty.has(note.path) || isUntitled(note) ? 'untitled' : 'captures'
    },
    active: (note: NoteRecord) =>
      bookmarked.has(note.path) ? 'pinned' : sectionOfAge(daysSinceCreated(note, now.getTime())),
    idle: (note: NoteRecord) => sectionOfMonth(note, now),
  }[bucket]
  const keyed = notes.map((note) => ({ key: keyOf(note), note }))
  return SECTIONS[bucket]
    .map(([key, title]) => ({
      key,
      title,
      notes: keyed.filter((entry) => entry.key === key).map(({ note }) => note),
    }))
    .filter((section) => section.notes.length > 0)
}
