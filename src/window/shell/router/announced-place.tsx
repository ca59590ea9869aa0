import { displayName } from '#core/note-files/note-titles.ts'
import { mainViews } from '#core/registry/views.ts'
import { activeTabIdOf, appStore, findTab, focusedPaneOf, type ViewId } from '#core/workspace/index.ts'
import { tabTitle } from './tab-look.ts'

export type Page = ViewId | 'notes' | 'dashboard'

/** Tells screen readers where the user is after each change of tab, pane or view. */
export function AnnouncedPlace({ page }: { page: Page }) {
  const name = appStore((state) => {
    if (page === 'kanban-board' && state.activeKanbanBoardPath) return displayName(state.activeKanbanBoardPath)
    if (page !== 'notes') return mainViews.find(page)?.title
    const tab = findTab(state, activeTabIdOf(state, focusedPaneOf(state)))
    return tab && tabTitle(tab)
  })
  return (
    <span className="hidden" role="status">
      {name}
    </span>
  )
}
