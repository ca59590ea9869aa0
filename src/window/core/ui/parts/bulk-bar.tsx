import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './button.tsx'
import { Spinner } from './progress.tsx'
import './bulk-bar.css'

interface BulkBarProps {
  /** The accessible name. */
  label: string
  count: number
  clearLabel?: string
  /** What was chosen last still runs. */
  isBusy?: boolean
  onClear(): void
  /** Plain buttons, for what can be done with all of them. */
  children: ReactNode
}

/** Appears while entries of a list are selected. Stands above everything, also above the dialog that the list is in. */
export const BulkBar = ({ label, count, clearLabel = 'Clear selection', isBusy, onClear, children }: BulkBarProps) =>
  createPortal(
    <div className="bulk-bar" data-floating>
      <div role="toolbar" aria-label={label}>
        {isBusy && <Spinner />}
        <b>{count} selected</b>
        <i />
        {children}
        <i />
        <IconButton icon={X} label={clearLabel} onClick={onClear} />
      </div>
    </div>,
    document.body,
  )
