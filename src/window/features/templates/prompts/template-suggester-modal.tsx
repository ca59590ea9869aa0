import { Search } from 'lucide-react'
import { useState } from 'react'
import { Modal, TextField, usePaletteListNavigation, VirtualList } from '#core/ui/index.ts'
import styles from './suggester.module.css'
import { useSuggestions, type SuggesterItems } from './use-suggestions.ts'

interface TemplateSuggesterModalProps extends SuggesterItems {
  placeholder?: string
  defaultValue?: string
  onSelect(value: unknown): void
  onCancel(): void
}

export function TemplateSuggesterModal(props: TemplateSuggesterModalProps) {
  const { placeholder = 'Type to filter...', defaultValue = '', onSelect, onCancel } = props
  const [words, setWords] = useState(defaultValue)
  const { items: found, areGuesses } = useSuggestions(props, words)
  const { selectedIndex, setSelectedIndex, handleKeyDown } = usePaletteListNavigation({
    items: found,
    areGuesses,
    onSelect: ({ value }) => onSelect(value),
  })
  return (
    <Modal priority="priority" label={placeholder} className={`dialog ${styles.suggester}`} onClose={onCancel}>
      <TextField
        data-first
        icon={Search}
        label={placeholder}
        placeholder={placeholder}
        value={words}
        onChange={(text) => {
          setWords(text)
          setSelectedIndex(null)
        }}
        onKeyDown={handleKeyDown}
        role="combobox"
        aria-expanded
        aria-controls="template-suggestions"
        aria-activedescendant={selectedIndex < 0 ? undefined : `template-suggestion-${selectedIndex}`}
      />
      <VirtualList
        id="template-suggestions"
        role="listbox"
        aria-label="Suggestions"
        items={found}
        keyOf={({ index }) => index}
        reveal={selectedIndex}
      >
        {({ display, value }, at) => (
          <button
            type="button"
            role="option"
            id={`template-suggestion-${at}`}
            tabIndex={-1}
            className="row"
            aria-selected={at === selectedIndex}
            onMouseMove={() => setSelectedIndex(at)}
            onClick={() => onSelect(value)}
          >
            <span className="cut">{display}</span>
          </button>
        )}
      </VirtualList>
      {!found.length && <p className="hint">No matches</p>}
    </Modal>
  )
}
