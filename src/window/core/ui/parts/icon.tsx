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

/** Renders every icon of the program. The style sheet sets its size and stroke, the surrounding text its colour. */
export const Icon = ({ of: Shape, small, solid, turns, className = '', style }: IconProps) => (
  <Shape
    className={`icon ${small ? 'small' : ''} ${solid ? 'solid' : ''} ${turns ? 'turns' : ''} ${className}`}
    style={style}
    aria-hidden
  />
)
