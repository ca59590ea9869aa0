import type { ComponentProps, ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './button.css'

export interface ButtonProps extends ComponentProps<'button'> {
  /** One main button to a view. */
  kind?: 'main' | 'ordinary' | 'plain' | 'danger'
  icon?: IconShape
  children: ReactNode
}

export const Button = ({ kind = 'ordinary', icon, className = '', children, ...rest }: ButtonProps) => (
  <button type="button" className={`button ${kind} ${className}`} {...rest}>
    {icon && <Icon of={icon} />}
    {children}
  </button>
)

export interface IconButtonProps extends ComponentProps<'button'> {
  icon: IconShape
  /** Says what it does: read aloud, and shown under the pointer. */
  label: string
  /** The keys that do the same, as `Ctrl+N`. */
  keys?: string
  pressed?: boolean
  small?: boolean
  /** For arrows and panels: mirrored where text runs from right to left. */
  turns?: boolean
}

export const IconButton = (props: IconButtonProps) => {
  const { icon, label, keys, pressed, small, turns, className = '', ...rest } = props
  return (
    <button
      type="button"
      className={`icon-button ${small ? 'small' : ''} ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      data-tip={label}
      data-keys={keys}
      {...rest}
    >
      <Icon of={icon} turns={turns} />
    </button>
  )
}
