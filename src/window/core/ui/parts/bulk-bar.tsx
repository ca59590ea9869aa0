import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './button.tsx'
import { Spinner } from './progress.tsx'
import './bulk-bar.css'

interface BulkBarProps {
  /** The bar's accessible name. */
  label: string
  count: number
  clearLabel?: string
  /** Whether the last chosen action still runs. */
  isBusy?: boolean
  onClear(): void
  /** Plain buttons for the actions on all selected entries. */
  children: ReactNode
}

/**
 * Shown while entries of a list are selected. The bar is above everything else, including the dialog that contains the
 * list.
 */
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
