import type { LifecycleOverride } from '../note-files/note-records.ts'

const LOOKS = {
  inbox: { label: 'Inbox', color: 'var(--accent-amber)' },
  active: { label: 'Active', color: 'var(--success)' },
  idle: { label: 'Idle', color: 'var(--text-3)' },
} as const satisfies Record<LifecycleOverride, object>

export const lifecycleBucketLabel = (bucket: LifecycleOverride): string => LOOKS[bucket].label
export const lifecycleBucketColor = (bucket: LifecycleOverride): string => LOOKS[bucket].color
