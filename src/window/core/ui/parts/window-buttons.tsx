import { Minus, Square, X } from 'lucide-react'
import { shellController } from '../../platform/shell-controller.ts'
import { Icon } from './icon.tsx'

/** Minimize, maximize and close, for windows without a system frame. */
export const WindowButtons = ({ className = 'window-buttons' }) => (
  <div className={className}>
    <button type="button" aria-label="Minimize" onClick={() => void shellController.minimize()}>
      <Icon of={Minus} />
    </button>
    <button type="button" aria-label="Maximize" onClick={() => void shellController.maximize()}>
      <Icon of={Square} />
    </button>
    <button type="button" aria-label="Close" className="close" onClick={() => void shellController.close()}>
      <Icon of={X} />
    </button>
  </div>
)
