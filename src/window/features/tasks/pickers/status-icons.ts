import { Circle, CircleCheck, CircleSlash, createLucideIcon } from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'
import type { TaskStatusKey } from './task-choices.ts'

const HalfCircle = createLucideIcon('half-circle', [
  ['circle', { cx: '12', cy: '12', r: '10', key: 'ring' }],
  ['path', { d: 'M12 6a6 6 0 0 1 0 12z', fill: 'currentColor', key: 'half' }],
])

export const STATUS_ICONS: Record<TaskStatusKey, IconShape> = {
  open: Circle,
  in_progress: HalfCircle,
  done: CircleCheck,
  cancelled: CircleSlash,
}

/** For the priorities in menus. */
export const Spot = createLucideIcon('spot', [
  ['circle', { cx: '12', cy: '12', r: '5', fill: 'currentColor', key: 'spot' }],
])
