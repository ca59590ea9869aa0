import { Archive, Inbox, Zap } from 'lucide-react'
import type { LifecycleOverride } from '#core/note-files/index.ts'
import type { IconShape } from '#core/ui/index.ts'

export const LIFECYCLE_BUCKET_ICONS = { inbox: Inbox, active: Zap, idle: Archive } satisfies Record<
  LifecycleOverride,
  IconShape
>

export const BUCKET_TEXTS = {
  inbox: {
    title: 'Inbox',
    subtitle: 'Captured, not yet sorted.',
    description: 'Newly captured. Sort, file, or send to Active.',
    emptyHint: 'Use Quick Capture to add notes here',
  },
  active: {
    title: 'Active',
    subtitle: 'In motion right now.',
    description: 'In flight right now. Open one to keep moving.',
    emptyHint: 'Recently edited notes appear here',
  },
  idle: {
    title: 'Background',
    subtitle: 'Quiet. Not gone.',
    description: 'Resting. Tap an item to wake it up.',
    emptyHint: 'Notes untouched for a while end up here',
  },
} satisfies Record<LifecycleOverride, object>
