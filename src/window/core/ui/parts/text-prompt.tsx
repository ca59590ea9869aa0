import { useId, useState } from 'react'
import { create } from 'zustand'
import { selectWhenDrawn } from '../../focus/select-when-drawn.ts'
import { Button } from './button.tsx'
import { Dialog } from './dialog.tsx'
import { TextField } from './field.tsx'

export interface TextPrompt {
  title: string
  /** The field's accessible name, if it differs from the title. */
  label?: string
  /** What the field holds at first, selected. */
  value?: string
  placeholder?: string
  /** The label of the button that confirms. */
  action?: string
  /** Blank text can be confirmed, for names that may be removed. */
  mayBeEmpty?: boolean
  /** Returns what is wrong with the text, which then can't be confirmed. */
  check?(text: string): string | undefined
}

interface OpenPrompt extends TextPrompt {
  key: number
  answer(text: string | null): void
}

let lastKey = 0
const usePrompts = create<{ open: OpenPrompt[] }>(() => ({ open: [] }))

/** Asks for one line of text. Resolves to the trimmed text, or to null when the user cancels. */
export const askText = (prompt: TextPrompt): Promise<string | null> =>
  new Promise((resolve) => {
    const entry: OpenPrompt = {
      ...prompt,
      key: ++lastKey,
      answer(text) {
        usePrompts.setState(({ open }) => ({ open: open.filter((other) => other !== entry) }))
        resolve(text)
      },
    }
    usePrompts.setState(({ open }) => ({ open: [...open, entry] }))
  })

function PromptDialog({ prompt }: { prompt: OpenPrompt }) {
  const { title, label = title, value = '', placeholder, action = 'OK', mayBeEmpty, check, answer } = prompt
  const [text, setText] = useState(value)
  const [error, setError] = useState<string>()
  const formId = useId()
  const trimmed = text.trim()
  const isReady = mayBeEmpty || trimmed !== ''

  function confirm() {
    if (!isReady) return
    const problem = check?.(trimmed)
    if (problem) setError(problem)
    else answer(trimmed)
  }
  return (
    <Dialog
      title={title}
      onClose={() => answer(null)}
      footer={
        <>
          <Button kind="plain" onClick={() => answer(null)}>
            Cancel
          </Button>
          <Button kind="main" type="submit" form={formId} disabled={!isReady}>
            {action}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault()
          confirm()
        }}
      >
        <TextField
          ref={selectWhenDrawn}
          label={label}
          value={text}
          placeholder={placeholder}
          error={error}
          onChange={(next) => {
            setText(next)
            setError(undefined)
          }}
        />
      </form>
    </Dialog>
  )
}

/** Rendered once, at the root. Shows the open prompts one after another, the oldest first. */
export function TextPromptLayer() {
  const prompt = usePrompts((state) => state.open[0])
  return prompt ? <PromptDialog key={prompt.key} prompt={prompt} /> : null
}
