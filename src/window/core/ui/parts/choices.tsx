import { ChevronDown } from 'lucide-react'
import type { ComponentProps, CSSProperties } from 'react'
import { Icon, type IconShape } from './icon.tsx'
import { moveAlong } from '../../focus/roving.ts'
import './choices.css'

export interface Choice<Value extends string = string> {
  value: Value
  label: string
  /** In a drop-down, the choices of one group stand together under this name. */
  group?: string
}

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  choices: readonly Choice<Value>[]
  onChange(value: Value): void
  disabled?: boolean
}

export const Select = <Value extends string>({ label, choices, onChange, ...rest }: ChoiceProps<Value>) => (
  <span className="select">
    <select aria-label={label} onChange={(event) => onChange(event.target.value as Value)} {...rest}>
      {[...new Set(choices.map(({ group }) => group))].map((group) => {
        const options = choices
          .filter((choice) => choice.group === group)
          .map((choice) => (
            <option key={choice.value} value={choice.value}>
              {choice.label}
            </option>
          ))
        if (!group) return options
        return (
          <optgroup key={group} label={group}>
            {options}
          </optgroup>
        )
      })}
    </select>
    <Icon of={ChevronDown} />
  </span>
)

interface SegmentsProps<Value extends string> extends ChoiceProps<Value> {
  /** An icon is shown in place of the label where that has no room; the style sheet of the place says where. */
  choices: readonly (Choice<Value> & { icon?: IconShape })[]
  /** The arrow keys choose nothing by themselves, for choices that do more than show something else. */
  waits?: boolean
}

/** A segmented control; the arrow keys move between its choices. */
export const Segments = <Value extends string>(props: SegmentsProps<Value>) => {
  const { label, value, choices, onChange, disabled, waits } = props
  return (
    <div
      className="segments"
      role="radiogroup"
      aria-label={label}
      onKeyDown={(event) => moveAlong(event, { choose: !waits })}
    >
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          role="radio"
          aria-checked={choice.value === value}
          tabIndex={choice.value === value ? 0 : -1}
          disabled={disabled}
          onClick={() => onChange(choice.value)}
          {...(choice.icon && { 'aria-label': choice.label, 'data-tip': choice.label })}
        >
          {choice.icon && <Icon of={choice.icon} />}
          {choice.icon ? <span>{choice.label}</span> : choice.label}
        </button>
      ))}
    </div>
  )
}

interface StateProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string
  checked: boolean
  onChange(checked: boolean): void
}

export const Switch = ({ label, onChange, className = '', ...rest }: StateProps) => (
  <input
    type="checkbox"
    role="switch"
    className={`switch ${className}`}
    aria-label={label}
    onChange={(event) => onChange(event.target.checked)}
    {...rest}
  />
)

export const Checkbox = ({ label, onChange, className = '', some, ...rest }: StateProps & { some?: boolean }) => (
  <input
    type="checkbox"
    className={`checkbox ${className}`}
    aria-label={label}
    ref={(box) => {
      if (box) box.indeterminate = some ?? false
    }}
    onChange={(event) => onChange(event.target.checked)}
    {...rest}
  />
)

interface SliderProps {
  label: string
  value: number
  min: number
  max: number
  step?: number
  onChange(value: number): void
  /** Called when the pointer or the key is released. */
  onDone?(): void
  disabled?: boolean
}

export const Slider = ({ label, value, min, max, onChange, onDone, ...rest }: SliderProps) => (
  <input
    type="range"
    className="slider"
    aria-label={label}
    value={value}
    min={min}
    max={max}
    style={{ '--part': `${((value - min) / (max - min)) * 100}%` } as CSSProperties}
    onChange={(event) => onChange(event.target.valueAsNumber)}
    onMouseUp={onDone}
    onTouchEnd={onDone}
    onKeyUp={onDone}
    {...rest}
  />
)
