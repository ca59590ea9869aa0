import type { ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './capture-frame.css'

interface CaptureFrameProps {
  icon?: IconShape
  title: string
  hint: string
  children: ReactNode
}

/** The layout of the capture windows, which global shortcuts open. */
export const CaptureFrame = ({ icon, title, hint, children }: CaptureFrameProps) => (
  <div className="capture-frame">
    <header data-drag-region>
      {icon && <Icon of={icon} />}
      <b>{title}</b>
      <span>{hint}</span>
    </header>
    {children}
  </div>
)
