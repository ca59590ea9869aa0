import { ListTodo } from 'lucide-react'
import type { ReactNode } from 'react'
import { tasksController, useTaskCounts } from '#core/tasks/index.ts'
import { Icon } from '#core/ui/index.ts'
import { ViewTabs } from '../list/view-tabs.tsx'
import styles from './capture.module.css'

/** What is open above the capture, such as the detail of a task, closes before it. */
export const isCovered = (): boolean => document.querySelectorAll('[aria-modal]').length > 1

export type CaptureView = 'today' | 'upcoming' | 'done'

export const CAPTURE_EMPTY_TEXTS: Record<CaptureView, string> = {
  today: 'Nothing on today. Capture something above.',
  upcoming: 'Nothing coming up.',
  done: 'Nothing finished yet.',
}

interface TaskViewTabsProps {
  tab: CaptureView
  onChange(tab: CaptureView): void
}

export function TaskViewTabs({ tab, onChange }: TaskViewTabsProps) {
  const { today, upcoming } = useTaskCounts()
  return (
    <ViewTabs
      className={styles.tabs}
      view={tab}
      tabs={[
        { id: 'today', label: 'Today', count: today },
        { id: 'upcoming', label: 'Upcoming', count: upcoming },
        { id: 'done', label: 'Done' },
      ]}
      onChange={(next) => {
        onChange(next)
        tasksController.viewChanged('quick_capture', next)
      }}
    />
  )
}

export const CaptureHeader = ({ children }: { children?: ReactNode }) => (
  <header className={styles.head} data-drag-region>
    <Icon of={ListTodo} />
    <b>Today's note</b>
    <span>quick capture</span>
    {children}
  </header>
)

export const CaptureKeys = () => (
  <footer className={styles.keys}>
    <span>
      <kbd>↵</kbd> capture
    </span>
    <span>
      <kbd>esc</kbd> close
    </span>
  </footer>
)
