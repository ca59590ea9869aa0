import type { LucideIcon } from 'lucide-react'
import type { CSSProperties } from 'react'

export type IconShape = LucideIcon

export interface IconProps {
  of: IconShape
  small?: boolean
  solid?: boolean
  turns?: boolean
  className?: string
  style?: CSSProperties
}

/** Every icon of the program: its size and weight come from the style sheet, its colour from the text around it. */
export const Icon = ({ of: Shape, small, solid, turns, className = '', style }: IconProps) => (
  <Shape
    className={`icon ${small ? 'small' : ''} ${solid ? 'solid' : ''} ${turns ? 'turns' : ''} ${className}`}
    style={style}
    aria-hidden
  />
)
