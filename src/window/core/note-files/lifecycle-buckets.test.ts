import { expect, test } from 'vitest'
import { noteLifecycleBucket } from './lifecycle-buckets.ts'

const DAY = 86_400_000
const now = Date.UTC(2026, 4, 20)
const ago = (days: number) => new Date(now - days * DAY)

test.each([
  ['a woken note', { modified: ago(30), activated: now - 5 * DAY }, 'active'],
  ['one that has aged again', { modified: ago(30), activated: now - 6 * DAY }, 'idle'],
  ['one that was saved since', { modified: ago(1), activated: now - 9 * DAY }, 'active'],
  ['one that was put aside since', { modified: ago(1), activated: now, lifecycle_override: 'idle' }, 'idle'],
  ['an activated capture', { modified: ago(30), activated: now, quick_capture: true }, 'active'],
  ['a capture', { modified: ago(30), quick_capture: true }, 'inbox'],
] as const)('the stage of %s', (_, note, bucket) => {
  expect(noteLifecycleBucket({ created: note.modified, ...note }, 5, now)).toBe(bucket)
})
