import type { FocusEvent, ReactNode } from 'react'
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

/** What is open above a capture closes before it; a card that only fades away doesn't count. */
export const isCovered = (isWholeWindow = false): boolean =>
  document.querySelectorAll('[aria-modal]:not(.leaving *)').length > (isWholeWindow ? 0 : 1)

/** A capture gives the focus back, so what is being typed in the field that it is called from isn't finished. */
export const isLeftForCapture = ({ relatedTarget }: FocusEvent): boolean =>
  relatedTarget !== null && relatedTarget.closest('.capture-card') !== null
