import { ChevronRight } from 'lucide-react'
import { useRef, type ComponentProps, type CSSProperties, type ReactNode } from 'react'
import { VAULT_MEDIA_SUFFIXES } from '#shared/paths/index.ts'
import { Icon, type IconShape } from './icon.tsx'
import { isWindowKey } from './window-keys.ts'
import './row.css'

export interface RowProps extends ComponentProps<'button'> {
  icon?: IconShape
  /** A second, quieter line. */
  note?: ReactNode
  chosen?: boolean
  children: ReactNode
}

export const Row = ({ icon, note, chosen, className = '', children, ...rest }: RowProps) => (
  <button
    type="button"
    className={`row ${note ? 'tall' : ''} ${className}`}
    aria-current={chosen || undefined}
    {...rest}
  >
    {icon && <Icon of={icon} />}
    <span className="cut">
      {children}
      {note && <small className="cut">{note}</small>}
    </span>
  </button>
)

export interface TreeRowProps extends Omit<ComponentProps<'div'>, 'children'> {
  name: string
  icon: IconShape
  depth: number
  /** Undefined for what can't be opened. */
  expanded?: boolean
  selected?: boolean
  /** Where the keyboard stands. */
  reached?: boolean
  /** The colour of its kind. */
  kind?: string
  /** Stands at the end of the row. */
  mark?: ReactNode
  /** Turns the name into a field. */
  onRename?: NameFieldProps['onDone']
}

export function TreeRow(props: TreeRowProps) {
  const { name, icon, depth, expanded, selected, reached, kind, mark, onRename, className = '', ...rest } = props
  const folder = expanded !== undefined
  return (
    <div
      role="treeitem"
      className={`row tree-row ${folder ? 'folder' : ''} ${reached ? 'reached' : ''} ${className}`}
      aria-expanded={expanded}
      aria-selected={selected ?? false}
      aria-level={depth + 1}
      style={{ '--depth': depth, ...(kind && { '--kind': kind }) } as CSSProperties}
      {...rest}
    >
      {folder ? <Icon of={ChevronRight} className="turn" /> : <i className="space" />}
      <Icon of={icon} />
      {onRename ? <NameField name={name} onDone={onRename} /> : <span className="cut">{name}</span>}
      {mark && <span className="end">{mark}</span>}
    </div>
  )
}

export interface NameFieldProps {
  name: string
  /** Called with the new name, or null when it was left as it was: because the user wants it so, or gave up. */
  onDone(name: string | null, gaveUp: boolean): void
  className?: string
}

/** Enter and leaving keep the new name, Escape the old one. */
export function NameField({ name, onDone, className }: NameFieldProps) {
  const done = useRef(false)
  const finish = (value: string | null) => {
    if (done.current) return
    done.current = true
    const typed = value?.trim()
    onDone(typed && typed !== name ? typed : null, !typed)
  }
  return (
    <input
      className={className}
      aria-label="Name"
      defaultValue={name}
      spellCheck={false}
      ref={(input) => {
        if (input && document.activeElement !== input && !done.current) {
          input.focus()
          // A picture without its ending would be no picture any more.
          const ending = VAULT_MEDIA_SUFFIXES.find((suffix) => name.toLowerCase().endsWith(suffix)) ?? ''
          input.setSelectionRange(0, name.length - ending.length)
        }
      }}
      onBlur={(event) => finish(event.target.value)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        if (!isWindowKey(event)) event.stopPropagation()
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        // The focus may move at once, and the same key must not reach its new place.
        event.preventDefault()
        finish(event.key === 'Enter' ? event.currentTarget.value : null)
      }}
    />
  )
}
