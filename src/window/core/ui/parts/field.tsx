import { X } from 'lucide-react'
import { useId, useRef, type ComponentProps } from 'react'
import { IconButton } from './button.tsx'
import { Icon, type IconShape } from './icon.tsx'
import './field.css'

export interface TextFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  /** The accessible name. A visible label is rendered outside the field. */
  label: string
  value: string
  onChange(value: string): void
  icon?: IconShape
  /** Shows a button that clears the field, with this name. */
  clearable?: boolean | string
  /** The error message, if the value is invalid. Pass it from the start, even as undefined. */
  error?: string
}

export function TextField(props: TextFieldProps) {
  const { label, value, onChange, icon, clearable, error, className = '', style, ref, ...rest } = props
  const own = useRef<HTMLInputElement>(null)
  const errorId = useId()
  const input = ref ?? own
  const field = (
    <label className={`field ${error ? 'wrong' : ''} ${rest.disabled ? 'is-disabled' : ''} ${className}`} style={style}>
      {icon && <Icon of={icon} />}
      <input
        ref={input}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        aria-label={label}
        aria-invalid={error ? true : undefined}
        aria-describedby={error ? errorId : undefined}
        spellCheck={false}
        autoComplete="off"
        {...rest}
      />
      {clearable && value && (
        <IconButton
          small
          icon={X}
          label={clearable === true ? 'Clear' : clearable}
          onClick={(event) => {
            onChange('')
            event.currentTarget.closest('label')?.querySelector('input')?.focus()
          }}
        />
      )}
    </label>
  )
  // A box that came with the message would put a new input into the page, and the user would be typing nowhere.
  if (!('error' in props)) return field
  return (
    <div>
      {field}
      {error && (
        <p className="hint wrong" id={errorId} role="alert">
          {error}
        </p>
      )}
    </div>
  )
}

export interface TextAreaProps extends Omit<ComponentProps<'textarea'>, 'onChange'> {
  label: string
  value: string
  onChange(value: string): void
}

export const TextArea = ({ label, onChange, className = '', ...rest }: TextAreaProps) => (
  <label className={`field long ${className}`}>
    <textarea aria-label={label} onChange={(event) => onChange(event.target.value)} {...rest} />
  </label>
)
