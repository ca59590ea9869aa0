import {
  BookOpen,
  CalendarRange,
  ChartNetwork,
  Compass,
  Inbox,
  ListTodo,
  MessageCircle,
  Smile,
  SquareKanban,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { FeatureScreen, hasScreen, type Screens } from '#core/registry/screens.ts'
import { isLifecycleView, navigationController, type ViewId } from '#core/workspace/index.ts'
import { Button, EmptyState, type IconShape } from '#core/ui/index.ts'

/** Screens that read everything from the stores themselves. */
type ViewScreen = { [Name in keyof Screens]: object extends Screens[Name] ? Name : never }[keyof Screens]

interface MainView {
  screen: ViewScreen
  name: string
  icon: IconShape
}

const lifecycle: MainView = { screen: 'lifecycle', name: 'Notes by their age', icon: Inbox }

const VIEWS: Partial<Record<ViewId, MainView>> = {
  'lifecycle:inbox': lifecycle,
  'lifecycle:active': lifecycle,
  'lifecycle:idle': lifecycle,
  digest: { screen: 'digest', name: 'Weekly Digest', icon: CalendarRange },
  chat: { screen: 'chat', name: 'Ask Brain', icon: MessageCircle },
  insight: { screen: 'insight', name: 'Vault Insight', icon: Compass },
  'visual-maps': { screen: 'visual-maps', name: 'Visual Maps', icon: ChartNetwork },
  diary: { screen: 'diary', name: 'Diary', icon: BookOpen },
  'mood-history': { screen: 'mood-history', name: 'Mood History', icon: Smile },
  tasks: { screen: 'tasks', name: 'Tasks', icon: ListTodo },
  'kanban-manager': { screen: 'kanban-manager', name: 'Kanban', icon: SquareKanban },
  'kanban-board': { screen: 'kanban-board', name: 'Kanban', icon: SquareKanban },
}

/** All others share the main area with the dashboard. */
export const isFullPage = (view: ViewId): boolean => Object.hasOwn(VIEWS, view)

/** Whether the program has this view, and not only its place. */
export const hasView = (view: ViewId): boolean => !VIEWS[view] || hasScreen(VIEWS[view].screen)

/** The views of one feature share a place, and the way between them shows no change of the page. */
export const viewPlace = (view: ViewId): string => (isLifecycleView(view) ? 'lifecycle' : view)

/** A view that fills the main area, or nothing for the notes. */
export function fullPageView(view: ViewId): ReactNode {
  const found = VIEWS[view]
  if (!found) return null
  const { screen, name, icon } = found
  if (hasScreen(screen)) return <FeatureScreen name={screen} given={{}} />
  return (
    <div className="middle">
      <EmptyState icon={icon} title={name}>
        This view isn't part of Yorv yet
        <Button onClick={() => navigationController.setCurrentView('files')}>Back to the notes</Button>
      </EmptyState>
    </div>
  )
}
