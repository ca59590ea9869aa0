import { Archive, Inbox, Star, Trash2, Zap } from 'lucide-react'
import { mayDelete } from '#core/notes/index.ts'
import { BulkBar, Button } from '#core/ui/index.ts'
import { bookmarksController } from '#core/workspace/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import type { LifecycleList } from './use-lifecycle-list.ts'

/** What can be done with the selected notes. */
export function BulkActionBar({ list }: { list: LifecycleList }) {
  const { bucket, selected, forSelected, moveTo } = list
  async function deleteSelected() {
    const names = [...selected].map(pathBaseName)
    const isSure = names.length > 1 ? mayDelete('items', names) : mayDelete('item', names[0]!)
    if (await isSure) await forSelected((path) => list.deleteNote(path, false))
  }
  const button = (label: string, hint: string, icon: typeof Star, press: () => unknown) => (
    <Button
      kind="plain"
      icon={icon}
      className={label === 'Delete' ? 'deletes' : ''}
      data-tip={hint}
      onClick={() => void press()}
    >
      {label}
    </Button>
  )
  const action = (label: string, hint: string, icon: typeof Star, act: (path: string) => unknown) =>
    button(label, hint, icon, () => forSelected(act))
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
      {button('Delete', 'Delete selected', Trash2, deleteSelected)}
    </BulkBar>
  )
}
