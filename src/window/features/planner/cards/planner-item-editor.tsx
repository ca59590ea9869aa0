import { ExistingItem, type ExistingItemProps } from './existing-item.tsx'
import type { CreateTarget } from './card-target.ts'
import { NewItem, type NewItemProps } from './new-item.tsx'

export interface PlannerItemEditorProps
  extends Omit<ExistingItemProps, 'target'>, Pick<NewItemProps, 'pressBeside' | 'onSaving'> {
  target: CreateTarget | ExistingItemProps['target']
}

/** Shows a block, a day of a series or a new range, and writes it. */
export const PlannerItemEditor = ({ target, ...rest }: PlannerItemEditorProps) =>
  target.kind === 'create' ? (
    <NewItem key={`${target.date}:${target.start}`} target={target} {...rest} />
  ) : (
    // No key: the fields stay while a change is being written, so that the user can go on typing.
    <ExistingItem target={target} {...rest} />
  )
