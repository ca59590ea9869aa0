import { ArrowUpDown, CornerDownLeft, Search } from 'lucide-react'
import type { KeyboardEvent, ReactNode, Ref } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import { Keys } from './keys.tsx'
import './palette.css'

interface PaletteFieldProps {
  /** Begins the ids of the list and its rows. */
  id: string
  label: string
  placeholder: string
  value: string
  /** The index of the row that Enter chooses, or -1. */
  selected: number
  onChange(text: string): void
  onKeyDown(event: KeyboardEvent<HTMLInputElement>): void
  field?: Ref<HTMLInputElement>
  /** Stands behind the text. */
  children: ReactNode
}

/** Asks for the words; the list stands below, and the focus stays here. */
export const PaletteField = (props: PaletteFieldProps) => (
  <label className="ask">
    <Icon of={Search} />
    <input
      ref={props.field}
      data-first
      role="combobox"
      aria-label={props.label}
      aria-expanded
      aria-controls={`${props.id}-results`}
      aria-activedescendant={props.selected < 0 ? undefined : `${props.id}-${props.selected}`}
      placeholder={props.placeholder}
      autoComplete="off"
      autoCorrect="off"
      spellCheck={false}
      value={props.value}
      onChange={(event) => props.onChange(event.target.value)}
      onKeyDown={props.onKeyDown}
    />
    {props.children}
  </label>
)

interface PaletteRowProps {
  id: string
  /** The row's index among all rows. */
  index: number
  isSelected: boolean
  /** Text only, with a sign before the selected row. */
  isPlain: boolean
  icon?: IconShape
  title: string
  subtitle?: ReactNode
  shortcut?: string
  onClick(): void
}

export const PaletteRow = (props: PaletteRowProps) => {
  const { id, index, isSelected, isPlain, icon, title, subtitle, shortcut, onClick } = props
  return (
    <button
      type="button"
      id={`${id}-${index}`}
      className="row"
      role="option"
      aria-selected={isSelected}
      data-index={index}
      tabIndex={-1}
      onClick={onClick}
    >
      {isPlain ? <span className="marker">{isSelected ? '>' : ' '}</span> : icon && <Icon of={icon} />}
      <span className="cut">
        {title}
        {!isPlain && subtitle && <small className="cut">{subtitle}</small>}
      </span>
      {shortcut && <Keys>{isPlain ? `[${shortcut}]` : shortcut}</Keys>}
      {!shortcut && isSelected && !isPlain && <Icon of={CornerDownLeft} turns />}
    </button>
  )
}

interface PaletteHintsProps {
  isPlain: boolean
  /** What the arrow keys and Enter do. */
  move: string
  choose: string
  close: readonly [keys: string, name: string]
  count: string
  children?: ReactNode
}

export const PaletteHints = ({ isPlain, move, choose, close, count, children }: PaletteHintsProps) => (
  <footer>
    <span>
      {isPlain ? '↑↓ ' : <Icon of={ArrowUpDown} />}
      {move}
    </span>
    <span>
      {isPlain ? '↵ ' : <Icon of={CornerDownLeft} turns />}
      {choose}
    </span>
    {children}
    <span>
      <kbd>{close[0]}</kbd>
      {close[1]}
    </span>
    <span className="number" aria-live="polite">
      {count}
    </span>
  </footer>
)
