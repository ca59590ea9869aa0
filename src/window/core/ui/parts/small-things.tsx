import { Info, Lightbulb, TriangleAlert, X, type LucideIcon } from 'lucide-react'
import type { ComponentProps, CSSProperties, ReactNode } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import './small-things.css'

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

/** A coloured point; give the colour as a token, `var(--success)`. */
export const Dot = ({ tint }: { tint?: string }) => (
  <i className="dot" style={tint ? ({ '--tint': tint } as CSSProperties) : undefined} />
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

export const Card = ({ className = '', ...rest }: ComponentProps<'div'>) => (
  <div className={`card ${className}`} {...rest} />
)

export const Spinner = () => <i className="spinner" aria-hidden />

/** `part` runs from 0 to 1; without it, nobody knows how long it takes. */
export const Progress = ({ label, part }: { label: string; part?: number }) => (
  <div
    className={`progress ${part === undefined ? 'unknown' : ''}`}
    role="progressbar"
    aria-label={label}
    aria-valuenow={part === undefined ? undefined : Math.round(part * 100)}
  >
    <i style={part === undefined ? undefined : { width: `${part * 100}%` }} />
  </div>
)

export const Skeleton = ({ width = '100%' }: { width?: string }) => <div className="skeleton" style={{ width }} />

export const EmptyState = ({ icon, title, children }: { icon: IconShape; title: string; children?: ReactNode }) => (
  <div className="empty">
    <Icon of={icon} />
    <b>{title}</b>
    {children}
  </div>
)
