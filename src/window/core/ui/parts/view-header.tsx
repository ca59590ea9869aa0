import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { navigationController } from '../../workspace/navigation-controller.ts'
import { Icon, type IconShape } from './icon.tsx'
import './view-header.css'

export interface ViewHeaderProps {
  title: string
  icon: IconShape
  /** Grey by default. */
  iconColor?: string
  backLabel?: string
  /** Goes back to the previous view by default. */
  onBack?(): void
  /** Rendered at the end. */
  children?: ReactNode
}

/** The header of every view in the main area. */
export const ViewHeader = ({ title, icon, iconColor, backLabel = 'Back', onBack, children }: ViewHeaderProps) => (
  <header className="view-header">
    <div>
      <button
        type="button"
        className="button plain"
        aria-label={backLabel}
        data-tip={backLabel}
        onClick={onBack ?? (() => navigationController.returnToPrevious())}
      >
        <Icon of={ArrowLeft} turns />
        <span className="back-label">{backLabel}</span>
      </button>
    </div>
    <h1>
      <Icon of={icon} style={{ color: iconColor }} />
      <span className="cut">{title}</span>
    </h1>
    <div className="tools">{children}</div>
  </header>
)
