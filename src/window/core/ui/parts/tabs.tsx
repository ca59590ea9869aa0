import { FileText, Pin, X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { IconButton } from './button.tsx'
import { Icon, type IconShape } from './icon.tsx'
import { moveAlong } from '../../focus/roving.ts'
import './tabs.css'

export interface TabProps extends Omit<ComponentProps<'div'>, 'children'> {
  name: string
  icon?: IconShape
  chosen: boolean
  pinned?: boolean
  /** Shows that the note has unsaved changes. */
  unsaved?: boolean
  onChoose(): void
  onClose?(): void
  /** A text field that replaces the name while it is edited. */
  field?: ReactNode
}

export function Tab(props: TabProps) {
  const { name, icon = FileText, chosen, pinned, unsaved, onChoose, onClose, field, className = '', ...rest } = props
  return (
    <div
      className={`tab ${chosen ? 'chosen' : ''} ${pinned ? 'pinned' : ''} ${className}`}
      role="presentation"
      // Prevents the autoscroll of the middle mouse button.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && !pinned && onClose?.()}
      onKeyDown={(event) => {
        if (event.key !== 'Delete' || pinned || field || !onClose) return
        event.preventDefault()
        // A key that is held would close one tab after the other.
        if (event.repeat) return
        const { nextElementSibling, previousElementSibling } = event.currentTarget
        ;(nextElementSibling ?? previousElementSibling)?.querySelector<HTMLElement>('[role="tab"]')?.focus()
        onClose()
      }}
      {...rest}
    >
      {field ?? (
        <button type="button" role="tab" aria-selected={chosen} tabIndex={chosen ? 0 : -1} onClick={onChoose}>
          <Icon of={pinned ? Pin : icon} />
          <span className="cut">{name}</span>
        </button>
      )}
      {unsaved && <i className="dot unsaved" title="Not saved yet" />}
      {!pinned && !field && onClose && (
        <IconButton
          className="shut"
          data-repeats
          small
          icon={X}
          label="Close"
          keys={chosen ? 'Ctrl+W' : undefined}
          tabIndex={-1}
          // For the pointer: a list of tabs holds nothing but tabs, and the Delete key does the same.
          aria-hidden
          onClick={onClose}
        />
      )}
    </div>
  )
}

export const TabList = ({
  label,
  className = '',
  children,
}: {
  label: string
  className?: string
  children: ReactNode
}) => (
  <div className={className} role="tablist" aria-label={label} onKeyDown={(event) => moveAlong(event)}>
    {children}
  </div>
)
