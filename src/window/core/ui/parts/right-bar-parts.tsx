import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from './button.tsx'
import { Icon, type IconShape } from './icon.tsx'

interface RightBarIconButtonProps {
  icon: IconShape
  title: string
  active?: boolean
  /** Shows a small dot, as a notification. */
  glow?: boolean
  onClick(): void
}

export const RightBarIconButton = ({ icon, title, active, glow, onClick }: RightBarIconButtonProps) => (
  <IconButton
    icon={icon}
    label={title}
    className={`${active ? 'active' : ''} ${glow ? 'glow' : ''}`}
    onClick={onClick}
  />
)

export const RightBarSectionLabel = ({ children, end }: { children: ReactNode; end?: ReactNode }) => (
  <div className="group caption">
    <span>{children}</span>
    {end}
  </div>
)

interface RightBarItemRowProps {
  icon: IconShape
  label: string
  detail: string
  active: boolean
  disabled?: boolean
  onClick(): void
}

/** A radio item with an explanation. */
export const RightBarItemRow = ({ icon, label, detail, active, disabled, onClick }: RightBarItemRowProps) => (
  <button
    type="button"
    role="menuitemradio"
    aria-checked={active}
    data-first={active || undefined}
    disabled={disabled}
    className="row tall item-row"
    onClick={onClick}
  >
    <Icon of={icon} />
    <span className="cut">
      <b>{label}</b>
      <small className="cut">{detail}</small>
    </span>
    {active && <Icon of={Check} className="end" />}
  </button>
)
