import { ArrowDownNarrowWide, ArrowDownWideNarrow } from 'lucide-react'
import { Button } from '#core/ui/index.ts'
import { SelectionCheckbox } from './selection-checkbox.tsx'
import { selectionState, type LifecycleList } from './use-lifecycle-list.ts'

export function SelectAll({ list }: { list: LifecycleList }) {
  const { isAll, isSome } = selectionState(list)
  return (
    <SelectionCheckbox
      label="Select all"
      selected={isAll}
      partial={isSome}
      onToggle={isAll ? list.clearSelection : list.selectAll}
    />
  )
}

export const SortToggle = ({ list: { order, flipOrder } }: { list: LifecycleList }) => (
  <Button
    kind="plain"
    className="end"
    icon={order === 'desc' ? ArrowDownWideNarrow : ArrowDownNarrowWide}
    onClick={flipOrder}
  >
    {order === 'desc' ? 'Newest' : 'Oldest'}
  </Button>
)

export const CheckedPart = ({ checked, total }: { checked: number; total: number }) => (
  <span className="progress" aria-hidden>
    <i style={{ width: `${(checked / total) * 100}%` }} />
  </span>
)
