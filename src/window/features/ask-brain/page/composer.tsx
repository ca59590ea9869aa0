import { ArrowUp } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { getNativePlatformName, isNativeMobile } from '#core/platform/index.ts'
import { Icon, useOnScreenKeyboard } from '#core/ui/index.ts'
import { useStore } from 'zustand'
import { conversation } from '../shared-conversation.ts'
import styles from './ask-brain.module.css'

interface ComposerProps {
  loading: boolean
  /** The field gets the focus each time this changes. */
  focusToken: number
  onSend(question: string): void
}

export function AskBrainComposer({ loading, focusToken, onSend }: ComposerProps) {
  const { t } = useTranslation('editor')
  const field = useRef<HTMLInputElement>(null)
  const text = useStore(conversation.store, (state) => state.draft)
  const canSend = text.trim() !== '' && !loading
  useEffect(() => field.current?.focus(), [focusToken])
  // There the keyboard covers the page, which elsewhere becomes smaller.
  const { height } = useOnScreenKeyboard()
  const marginBottom = getNativePlatformName() === 'ios' ? height : undefined
  const placeholder = t('askAboutNotes', 'Ask your brain anything…')
  return (
    <form
      className={`${styles.composer} ${isNativeMobile() ? '' : styles.besideLauncher}`}
      style={{ marginBottom }}
      onSubmit={(event) => {
        event.preventDefault()
        if (!canSend) return
        conversation.setDraft('')
        onSend(text.trim())
      }}
    >
      <label className="field">
        <input
          ref={field}
          value={text}
          placeholder={placeholder}
          aria-label={placeholder}
          dir={text ? 'auto' : undefined}
          autoComplete="off"
          onChange={(event) => conversation.setDraft(event.target.value)}
        />
        <button type="submit" className="button main" aria-label="Send" disabled={!canSend}>
          <Icon of={ArrowUp} />
        </button>
      </label>
    </form>
  )
}
