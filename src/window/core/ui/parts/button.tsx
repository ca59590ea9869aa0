import type { ComponentProps, ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './button.css'

export interface ButtonProps extends ComponentProps<'button'> {
  /** Use `main` for one button of a view at most. */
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
  /** The accessible name, also shown as a tooltip. */
  label: string
  /** The keyboard shortcut, as `Ctrl+N`; shown in the tooltip. */
  keys?: string
  pressed?: boolean
  small?: boolean
  /** Mirrors the icon in right-to-left languages; for arrows and panels. */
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
