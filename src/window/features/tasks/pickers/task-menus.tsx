import { Menu, type MenuEntry } from '#core/ui/index.ts'
import type { TaskPriority } from '#shared/markdown/index.ts'
import { Spot, STATUS_ICONS } from './status-icons.ts'
import { PRIORITY_OPTIONS, PRIORITY_TINTS, STATUS_OPTIONS, STATUS_TINTS, type TaskStatusKey } from './task-choices.ts'

export const priorityEntries = (
  current: TaskPriority | null,
  onPick: (priority: TaskPriority | null) => void,
): MenuEntry[] => [
  { caption: 'Priority' },
  ...PRIORITY_OPTIONS.map(({ value, label, hint, tone }) => ({
    label,
    hint: hint || '—',
    icon: Spot,
    tint: PRIORITY_TINTS[tone],
    checked: value === current,
    radio: true,
    run: () => onPick(value),
  })),
]

interface MenuProps {
  /** The element that opened it. */
  anchor: HTMLElement
  onClose(): void
}

export interface TaskPriorityMenuProps extends MenuProps {
  priority: TaskPriority | null
  onPick(priority: TaskPriority | null): void
}

export const TaskPriorityMenu = ({ priority, onPick, anchor, onClose }: TaskPriorityMenuProps) => (
  <Menu entries={priorityEntries(priority, onPick)} at={anchor} onClose={onClose} />
)

export interface TaskStatusMenuProps extends MenuProps {
  status: TaskStatusKey
  /** No column of a board stands for cancelled tasks. */
  card?: boolean
  onPick(status: TaskStatusKey): void
}

export function TaskStatusMenu({ status, card, onPick, anchor, onClose }: TaskStatusMenuProps) {
  const choices = STATUS_OPTIONS.filter(({ value }) => !card || value !== 'cancelled').map(({ value, label }) => ({
    label,
    icon: STATUS_ICONS[value],
    tint: STATUS_TINTS[value],
    checked: value === status,
    radio: true,
    run: () => onPick(value),
  }))
  return <Menu entries={[{ caption: 'Status' }, ...choices]} at={anchor} onClose={onClose} />
}
