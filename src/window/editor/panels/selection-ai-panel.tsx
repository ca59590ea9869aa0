import { Sparkles, X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef } from 'react'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Icon, IconButton, Spinner, TextArea, useEscape } from '#core/ui/index.ts'
import type { NotePartProps } from '../screen/note-parts.ts'
import { SELECTION_AI_TRANSFORM_TITLES } from '../selection/transform-request.ts'
import { LONGEST_INSTRUCTION, useTransform } from './use-transform.ts'
import styles from './selection-ai-panel.module.css'

const Words = ({ label, text }: { label: string; text: string }) => (
  <figure>
    <figcaption>{label}</figcaption>
    <div role="group" aria-label={label} tabIndex={0} dir="auto">
      {text}
    </div>
  </figure>
)

function TransformPanel(note: NotePartProps) {
  const { state, instruction, setInstruction, reset, apply, runCustom, tryAgain } = useTransform(note)
  const { view } = note.editor
  const panel = useRef<HTMLElement>(null)
  const titleId = useId()
  const phase = state?.phase
  const isOpen = state !== null

  function close() {
    reset()
    view.focus()
  }
  useEscape(panel, isOpen, close)

  // Each phase has a control to go on with, unless the user writes in the note again.
  const takeFocus = useEffectEvent((isFirst: boolean) => {
    const part = panel.current
    const active = document.activeElement
    if (!part || !(isFirst || part.contains(active) || active === document.body)) return
    ;(part.querySelector<HTMLElement>('textarea, [data-next]') ?? part).focus({ preventScroll: true })
  })
  const wasOpen = useRef(false)
  useEffect(() => {
    takeFocus(!wasOpen.current)
    wasOpen.current = isOpen
  }, [isOpen, phase])

  if (!state) return null
  const { kind, original, isLow } = state.transform
  return (
    <section
      ref={panel}
      role="dialog"
      aria-labelledby={titleId}
      tabIndex={-1}
      className={`${styles.panel} ${isLow ? styles.above : ''}`}
    >
      <header>
        <small>
          <Icon of={Sparkles} />
          AI transform
        </small>
        <h2 id={titleId}>{SELECTION_AI_TRANSFORM_TITLES[kind]}</h2>
        <IconButton icon={X} label="Close AI transform" onClick={close} />
      </header>
      {state.phase === 'loading' && (
        <div className={styles.working} role="status">
          <Spinner />
          <p>
            <b>Working on the selection</b>
            Your original text remains unchanged.
          </p>
        </div>
      )}
      {state.phase === 'custom' && (
        <>
          <b>What should Yorv change?</b>
          <TextArea
            label="What should Yorv change?"
            placeholder="For example: Rewrite this as a friendly customer update"
            rows={3}
            maxLength={LONGEST_INSTRUCTION}
            dir="auto"
            value={instruction}
            onChange={setInstruction}
          />
          <div className={styles.selected} role="group" aria-label="Selected text" tabIndex={0} dir="auto">
            {original}
          </div>
          <footer>
            <Button kind="plain" onClick={close}>
              Cancel
            </Button>
            <Button kind="main" disabled={!instruction.trim()} onClick={runCustom}>
              Transform
            </Button>
          </footer>
        </>
      )}
      {state.phase === 'preview' && (
        <>
          <div className={styles.compared}>
            <Words label="Original" text={original} />
            <Words label="Preview" text={state.preview} />
          </div>
          <footer>
            <Button kind="plain" onClick={close}>
              Cancel
            </Button>
            <Button
              kind="main"
              data-next
              onClick={() => {
                apply()
                view.focus()
              }}
            >
              Apply to selection
            </Button>
          </footer>
        </>
      )}
      {state.phase === 'error' && (
        <>
          <p role="alert">{state.error}</p>
          <footer>
            <Button kind="plain" onClick={close}>
              Close
            </Button>
            {state.needsSetup && <Button onClick={() => sendWindowEvent('open-ai-settings')}>Set up AI</Button>}
            <Button data-next onClick={tryAgain}>
              Try again
            </Button>
          </footer>
        </>
      )}
    </section>
  )
}

/** What the assistant makes of the selected text, to be looked at before it takes the text's place. */
const SelectionAiPanel = (note: NotePartProps) => <TransformPanel key={note.path} {...note} />
export default SelectionAiPanel
