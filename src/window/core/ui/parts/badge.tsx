import { X } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './badge.css'

export const Chip = ({ icon, onRemove, children }: { icon?: IconShape; onRemove?(): void; children: ReactNode }) => (
  <span className="chip">
    {icon && <Icon of={icon} />}
    {children}
    {onRemove && (
      <button type="button" aria-label="Remove" data-tip="Remove" onClick={onRemove}>
        <Icon of={X} />
      </button>
    )}
  </span>
)

export const Badge = ({ accent, children }: { accent?: boolean; children: ReactNode }) => (
  <span className={`badge ${accent ? 'accent' : ''}`}>{children}</span>
)

/** `tint` is a colour token, such as `var(--success)`. */
export const Dot = ({ tint }: { tint?: string }) => (
  <i className="dot" style={tint ? ({ '--tint': tint } as CSSProperties) : undefined} />
)
