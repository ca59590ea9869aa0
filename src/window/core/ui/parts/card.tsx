import { Info, Lightbulb, TriangleAlert, type LucideIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './card.css'

export const Card = ({ className = '', ...rest }: ComponentProps<'div'>) => (
  <div className={`card ${className}`} {...rest} />
)

const calloutIcons = { info: Info, tip: Lightbulb, warning: TriangleAlert, danger: TriangleAlert } satisfies Record<
  string,
  LucideIcon
>

export const Callout = ({
  kind = 'info',
  title,
  children,
}: {
  kind?: keyof typeof calloutIcons
  title: string
  children: ReactNode
}) => (
  <div className={`callout ${kind}`}>
    <header>
      <Icon of={calloutIcons[kind]} />
      {title}
    </header>
    {children}
  </div>
)

export const EmptyState = ({ icon, title, children }: { icon: IconShape; title: string; children?: ReactNode }) => (
  <div className="empty">
    <Icon of={icon} />
    <b>{title}</b>
    {children}
  </div>
)
