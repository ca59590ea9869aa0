import type { ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './section-head.css'

export interface SectionHeadProps {
  title: string
  icon?: IconShape
  /** A quiet word beside the title, such as a count. */
  fact?: ReactNode
  /** For the head of a whole page of the dashboard. */
  large?: boolean
  /** The tools at the end. */
  children?: ReactNode
}

/** The head of a section or widget. */
export const SectionHead = ({ title, icon, fact, large, children }: SectionHeadProps) => (
  <header className={`section-head ${large ? 'large' : ''}`}>
    {icon && (
      <span className="icon-tile">
        <Icon of={icon} />
      </span>
    )}
    <h2 className="cut">{title}</h2>
    {fact !== undefined && <span className="fact">{fact}</span>}
    <div className="tools">{children}</div>
  </header>
)
