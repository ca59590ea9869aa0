export type TaskMarkerStatus =
  | 'todo'
  | 'in_progress'
  | 'done'
  | 'cancelled'
  | 'forwarded'
  | 'scheduled'
  | 'question'
  | 'important'
  | 'star'
  | 'quote'
  | 'location'
  | 'bookmark'
  | 'information'
  | 'savings'
  | 'idea'
  | 'pros'
  | 'cons'
  | 'fire'
  | 'key'
  | 'win'
  | 'up'
  | 'down'

/** What the character in a task's brackets stands for, and what it is called. */
export const taskMarkerStatuses: ReadonlyMap<string, { status: TaskMarkerStatus; label: string }> = new Map(
  (
    [
      [' ', 'todo', 'Incomplete task'],
      ['/', 'in_progress', 'In progress'],
      ['x', 'done', 'Completed task'],
      ['X', 'done', 'Completed task'],
      ['-', 'cancelled', 'Cancelled'],
      ['>', 'forwarded', 'Forwarded'],
      ['<', 'scheduled', 'Scheduled'],
      ['?', 'question', 'Question'],
      ['!', 'important', 'Important'],
      ['*', 'star', 'Starred'],
      ['"', 'quote', 'Quote'],
      ['l', 'location', 'Location'],
      ['b', 'bookmark', 'Bookmark'],
      ['i', 'information', 'Information'],
      ['S', 'savings', 'Savings'],
      ['I', 'idea', 'Idea'],
      ['p', 'pros', 'Pros'],
      ['c', 'cons', 'Cons'],
      ['f', 'fire', 'Fire'],
      ['k', 'key', 'Key'],
      ['w', 'win', 'Win'],
      ['u', 'up', 'Up'],
      ['d', 'down', 'Down'],
    ] as const
  ).map(([marker, status, label]) => [marker, { status, label }]),
)

const interactive = new Set<TaskMarkerStatus>(['todo', 'in_progress', 'done', 'cancelled'])

/** A click changes only tasks. All other markers just give a line an icon. */
export const isInteractiveTaskStatus = (status: TaskMarkerStatus) => interactive.has(status)

export const isFinishedStatus = (status: TaskMarkerStatus) => status === 'done' || status === 'cancelled'
