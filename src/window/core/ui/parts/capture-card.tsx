import type { ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './capture-card.css'

interface CaptureHeaderProps {
  icon: IconShape
  title: string
  children?: ReactNode
}

/** The head of a `capture-card`. A small window is moved by it. */
export const CaptureHeader = ({ icon, title, children }: CaptureHeaderProps) => (
  <header className="capture-head" data-drag-region>
    <Icon of={icon} />
    <b>{title}</b>
    {children}
  </header>
)
