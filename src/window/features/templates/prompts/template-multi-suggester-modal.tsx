import { Search } from 'lucide-react'
import { useState } from 'react'
import { Button, Checkbox, Modal, TextField, VirtualList } from '#core/ui/index.ts'
import { submitOnEnter } from './submit-on-enter.ts'
import styles from './suggester.module.css'
import { useSuggestions, type SuggesterItems } from './use-suggestions.ts'

interface TemplateMultiSuggesterModalProps extends SuggesterItems {
  title?: string
  defaultValues?: readonly unknown[]
  /** In the order in which they were chosen. */
  onSubmit(values: unknown[]): void
  onCancel(): void
}

const FILTER = 'Type to filter...'

export function TemplateMultiSuggesterModal(props: TemplateMultiSuggesterModalProps) {
  const { title, defaultValues, onSubmit, onCancel } = props
  const [words, setWords] = useState('')
  const [chosen, setChosen] = useState<ReadonlySet<unknown>>(() => new Set(defaultValues))
  const { items: found } = useSuggestions(props, words)
  function toggle(value: unknown) {
    const next = new Set(chosen)
    if (!next.delete(value)) next.add(value)
    setChosen(next)
  }
  return (
    <Modal priority="priority" label={title || FILTER} className={`dialog ${styles.suggester}`} onClose={onCancel}>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          onSubmit([...chosen])
        }}
        onKeyDown={submitOnEnter}
      >
        {title && <h2>{title}</h2>}
        <TextField
          data-first
          icon={Search}
          label={FILTER}
          placeholder={FILTER}
          value={words}
          onChange={setWords}
          // Enter alone would give the answer too early.
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        />
        <VirtualList items={found} keyOf={({ index }) => index}>
          {({ display, value }) => (
            <label className="row">
              <Checkbox label={display} checked={chosen.has(value)} onChange={() => toggle(value)} />
              <span className="cut">{display}</span>
            </label>
          )}
        </VirtualList>
        {!found.length && <p className="hint">No matches</p>}
        <footer>
          <span className="hint number" aria-live="polite">
            {chosen.size} selected
          </span>
          <Button kind="plain" onClick={onCancel}>
            Cancel
          </Button>
          <Button kind="main" type="submit">
            Done
          </Button>
        </footer>
      </form>
    </Modal>
  )
}
