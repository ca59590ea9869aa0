import { Archive, Inbox, Star, Trash2, Zap } from 'lucide-react'
import { BulkBar, Button } from '#core/ui/index.ts'
import { bookmarksController } from '#core/workspace/index.ts'
import type { LifecycleList } from './use-lifecycle-list.ts'

/** What can be done with the selected notes. */
export function BulkActionBar({ list }: { list: LifecycleList }) {
  const { bucket, selected, forSelected, moveTo } = list
  const action = (label: string, hint: string, icon: typeof Star, act: (path: string) => unknown) => (
    <Button
      kind="plain"
      icon={icon}
      className={label === 'Delete' ? 'deletes' : ''}
      data-tip={hint}
      onClick={() => void forSelected(act)}
    >
      {label}
    </Button>
  )
  return (
    <BulkBar
      label="Selected notes"
      count={selected.size}
      clearLabel="Clear selection (Esc)"
      onClear={list.clearSelection}
    >
      {action('Bookmark', 'Bookmark selected', Star, (path) => void bookmarksController.toggle(path))}
      {bucket !== 'active' && action('Active', 'Move to Active', Zap, (path) => moveTo(path, 'active'))}
      {bucket === 'active' && action('Inbox', 'Move to Inbox', Inbox, (path) => moveTo(path, 'inbox'))}
      {bucket === 'active' && action('Background', 'Move to Background', Archive, (path) => moveTo(path, 'idle'))}
      {action('Delete', 'Delete selected', Trash2, (path) => list.deleteNote(path, false))}
    </BulkBar>
  )
}
