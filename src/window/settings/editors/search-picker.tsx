import { Check, ChevronDown, Search } from 'lucide-react'
import { useId, useRef, useState, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react'
import { Icon, Popover, TextField, VirtualList, type IconShape } from '#core/ui/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import './search-picker.css'

export interface PickerChoice {
  value: string
  label: string
  icon?: IconShape
  style?: CSSProperties
  /** For the choice that means none. */
  quiet?: boolean
}

export interface SearchPickerProps {
  /** Read aloud. */
  label: string
  value: string
  /** What the closed picker shows. */
  shown: ReactNode
  placeholder: string
  /** Called after each key, with the text as `foldSearchText` returns it. */
  find(query: string): readonly PickerChoice[]
  /** Stands under the choices: that they are loading, or that there are none. */
  note?(choices: readonly PickerChoice[]): string | undefined
  onChoose(value: string): void
}

/** A button that opens a list to search and choose from; arrow keys move in the list while the field is written in. */
export function SearchPicker({ label, value, shown, placeholder, find, note, onChoose }: SearchPickerProps) {
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <>
      <button
        type="button"
        ref={button}
        className="search-picker"
        aria-haspopup="listbox"
        aria-expanded={opener !== null}
        onClick={() => setOpener(opener ? null : button.current)}
      >
        <span className="hidden">{label}</span>
        <span className="cut">{shown}</span>
        <Icon of={ChevronDown} />
      </button>
      {opener && (
        <Popover atEnd opener={opener} label={label} onClose={() => setOpener(null)}>
          <SearchList
            {...{ label, value, placeholder, find, note }}
            onChoose={(chosen) => {
              onChoose(chosen)
              setOpener(null)
            }}
          />
        </Popover>
      )}
    </>
  )
}

function SearchList({ label, value, placeholder, find, note, onChoose }: Omit<SearchPickerProps, 'shown'>) {
  const listId = useId()
  const [text, setText] = useState('')
  const query = foldSearchText(text)
  const choices = find(query)
  const remark = note?.(choices)
  const [reached, setReached] = useState(() => choices.findIndex((choice) => choice.value === value))

  function press(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    const chosen = choices[reached]
    if (event.key === 'ArrowDown') setReached(Math.min(reached + 1, choices.length - 1))
    else if (event.key === 'ArrowUp') setReached(Math.max(reached - 1, 0))
    else if (event.key === 'Enter' && chosen) onChoose(chosen.value)
    else return
    event.preventDefault()
  }

  return (
    <div className="search-list" onKeyDown={press}>
      <TextField
        label={placeholder}
        placeholder={placeholder}
        icon={Search}
        value={text}
        onChange={(next) => {
          setText(next)
          // A choice that means none may stand above what was found.
          const sought = foldSearchText(next)
          setReached(next ? find(sought).findIndex((choice) => foldSearchText(choice.label).includes(sought)) : -1)
        }}
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={choices[reached] && `${listId}-${reached}`}
      />
      <VirtualList
        id={listId}
        role="listbox"
        aria-label={label}
        items={choices}
        keyOf={(choice) => choice.value}
        reveal={reached}
      >
        {(choice, index) => (
          <button
            type="button"
            role="option"
            id={`${listId}-${index}`}
            tabIndex={-1}
            className={`menu-item ${index === reached ? 'is-hover' : ''} ${choice.quiet ? 'quiet' : ''}`}
            aria-selected={choice.value === value}
            onClick={() => onChoose(choice.value)}
          >
            {choice.icon && <Icon of={choice.icon} />}
            <span className="cut" style={choice.style}>
              {choice.label}
            </span>
            {choice.value === value && <Icon of={Check} className="end" />}
          </button>
        )}
      </VirtualList>
      {remark && <p className="hint">{remark}</p>}
    </div>
  )
}
