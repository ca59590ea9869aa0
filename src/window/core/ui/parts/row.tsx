import { ChevronRight } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, type ComponentProps, type CSSProperties, type ReactNode } from 'react'
import { VAULT_MEDIA_SUFFIXES } from '#shared/paths/index.ts'
import { Icon, type IconShape } from './icon.tsx'
import { isLeftForNow } from '../../focus/is-left-for-now.ts'
import { useBeforeLeaving } from './use-before-leaving.ts'
import { isShortcutPress } from './window-keys.ts'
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
  /** Undefined for a row that can't be expanded. */
  expanded?: boolean
  selected?: boolean
  /** Whether the keyboard focus is on this row. */
  reached?: boolean
  /** The colour of its kind of file. */
  kind?: string
  /** Rendered at the end of the row. */
  mark?: ReactNode
  /** Replaces the name by a text field. */
  onRename?: NameFieldProps['onDone']
  keepName?: NameFieldProps['keep']
}

export function TreeRow(props: TreeRowProps) {
  const {
    name,
    icon,
    depth,
    expanded,
    selected,
    reached,
    kind,
    mark,
    onRename,
    keepName,
    className = '',
    ...rest
  } = props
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
      {onRename ? <NameField name={name} onDone={onRename} keep={keepName} /> : <span className="cut">{name}</span>}
      {mark && <span className="end">{mark}</span>}
    </div>
  )
}

export interface NameFieldProps {
  name: string
  /**
   * Called with the new name, or with null if the name is unchanged or the user cancelled. Before the page closes, it waits
   * for the returned promise.
   */
  onDone(name: string | null, gaveUp: boolean): unknown
  /** Keeps what is being typed over a kill, until the returned function is called. */
  keep?(typed: string): () => void
  className?: string
}

/** Enter and leaving accept the new name, Escape cancels. */
export function NameField({ name, onDone, keep, className }: NameFieldProps) {
  const done = useRef(false)
  const release = useRef<() => void>(undefined)
  const field = useRef<HTMLInputElement>(null)
  const finish = (value: string | null) => {
    if (done.current) return
    done.current = true
    const typed = value?.trim()
    const result = onDone(typed && typed !== name ? typed : null, !typed)
    release.current?.()
    return result
  }
  // If what the field stands in goes, it is left without a blur. It must not wait there and take the focus later.
  const leave = useEffectEvent(finish)
  useEffect(() => {
    const { current: input } = field
    return () => {
      if (!input!.isConnected) leave(input!.value)
    }
  }, [])
  useBeforeLeaving(true, () => finish(field.current!.value))
  return (
    <input
      className={className}
      aria-label="Name"
      defaultValue={name}
      spellCheck={false}
      onChange={(event) => {
        const typed = event.target.value.trim()
        release.current?.()
        release.current = typed && typed !== name ? keep?.(typed) : undefined
      }}
      ref={(input) => {
        field.current = input
        if (input && document.activeElement !== input && !done.current) {
          input.focus()
          // Without its extension, a picture would no longer be recognized.
          const ending = VAULT_MEDIA_SUFFIXES.find((suffix) => name.toLowerCase().endsWith(suffix)) ?? ''
          input.setSelectionRange(0, name.length - ending.length)
        }
      }}
      onBlur={(event) => isLeftForNow(event) || finish(event.target.value)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        if (!isShortcutPress(event)) event.stopPropagation()
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        // The focus may move immediately, and the newly focused element must not get the same key press.
        event.preventDefault()
        finish(event.key === 'Enter' ? event.currentTarget.value : null)
      }}
    />
  )
}
