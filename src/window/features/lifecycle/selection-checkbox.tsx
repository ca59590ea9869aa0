import type { MouseEvent } from 'react'
import { Checkbox } from '#core/ui/index.ts'

interface SelectionCheckboxProps {
  label: string
  selected: boolean
  partial?: boolean
  onToggle(event: MouseEvent): void
}

/** Reports which keys were held, unlike a plain checkbox. */
export const SelectionCheckbox = ({ label, selected, partial, onToggle }: SelectionCheckboxProps) => (
  <Checkbox label={label} checked={selected} some={partial} onClick={onToggle} onChange={() => {}} />
)
