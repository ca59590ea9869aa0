import { ListTodo } from 'lucide-react'
import type { ReactNode } from 'react'
import { tasksController, useTaskCounts } from '#core/tasks/index.ts'
import { CaptureHeader } from '#core/ui/parts/capture-card.tsx'
import { ViewTabs } from '../list/view-tabs.tsx'
import styles from './capture.module.css'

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

export const TaskCaptureHeader = ({ children }: { children?: ReactNode }) => (
  <CaptureHeader icon={ListTodo} title="Today's note">
    <span className="end">quick capture</span>
    {children}
  </CaptureHeader>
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
