import { X } from 'lucide-react'
import { useEffect, useId, useLayoutEffect, useRef, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { Button, IconButton } from './button.tsx'
import './dialog.css'

export interface DialogProps {
  title: string
  onClose(): void
  /** The buttons, the most important one last. */
  footer?: ReactNode
  children?: ReactNode
  /** A question that wants an answer: no close button, and a click beside it does nothing. */
  question?: boolean
  style?: CSSProperties
}

/** The look alone, for the page that shows the parts. */
export const DialogCard = ({ title, onClose, footer, children, question, style, titleId }: DialogProps & { titleId?: string }) => (
  <div
    className="dialog"
    role={question ? 'alertdialog' : 'dialog'}
    aria-modal
    aria-labelledby={titleId}
    tabIndex={-1}
    style={style}
  >
    <header>
      <h2 id={titleId}>{title}</h2>
      {!question && <IconButton icon={X} label="Close" onClick={onClose} />}
    </header>
    <div className="body">{children}</div>
    {footer && <footer>{footer}</footer>}
  </div>
)

const stops = 'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea, a[href], [tabindex="0"]'

/** The Tab key goes round inside, without a stop at the browser's own parts. */
function goRound(event: KeyboardEvent<HTMLElement>) {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)]
  const edge = event.shiftKey ? all[0] : all.at(-1)
  const inside = event.currentTarget.contains(document.activeElement)
  if (inside && document.activeElement !== edge) return
  event.preventDefault()
  ;(event.shiftKey ? all.at(-1) : all[0])?.focus()
}

export function Dialog(props: DialogProps) {
  const { onClose, question } = props
  const veil = useRef<HTMLDivElement>(null)
  const titleId = useId()

  useLayoutEffect(() => {
    const layer = veil.current
    if (!layer) return
    const before = document.activeElement as HTMLElement | null
    // Everything underneath falls asleep, which keeps the focus inside; menus and messages stay awake.
    const asleep = [...document.body.children].filter(
      (part): part is HTMLElement =>
        part instanceof HTMLElement && part !== layer && !part.inert && !part.hasAttribute('data-floating'),
    )
    for (const part of asleep) part.inert = true
    const wanted = layer.querySelector<HTMLElement>('[data-first], .body :is(input, select, textarea, button), footer button')
    ;(wanted ?? layer.querySelector<HTMLElement>('.dialog'))?.focus()
    return () => {
      for (const part of asleep) part.inert = false
      before?.focus({ preventScroll: true })
    }
  }, [])

  return createPortal(
    <div
      className="veil"
      ref={veil}
      onPointerDown={(event) => {
        if (event.target === event.currentTarget && !question) onClose()
      }}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.key === 'Escape') onClose()
        if (event.key === 'Tab') goRound(event)
      }}
    >
      <DialogCard {...props} titleId={titleId} />
    </div>,
    document.body,
  )
}

export interface Question {
  title: string
  text: ReactNode
  /** What the button says that does it. */
  action: string
  danger?: boolean
  cancel?: string
}

const useQuestions = create<{ open: (Question & { answer(yes: boolean): void })[] }>(() => ({ open: [] }))

/** Asks before something that can't be taken back. */
export const ask = (question: Question): Promise<boolean> =>
  new Promise((resolve) => {
    const entry = {
      ...question,
      answer(yes: boolean) {
        useQuestions.setState(({ open }) => ({ open: open.filter((other) => other !== entry) }))
        resolve(yes)
      },
    }
    useQuestions.setState(({ open }) => ({ open: [...open, entry] }))
  })

/** Stands once beside the program's root and draws the question that waits longest. */
export function QuestionLayer() {
  const question = useQuestions((state) => state.open[0])
  useEffect(() => () => question?.answer(false), [question])
  if (!question) return null
  const { title, text, action, danger, cancel = 'Cancel', answer } = question
  const footer = (
    <>
      <Button kind="plain" data-first={danger || undefined} onClick={() => answer(false)}>
        {cancel}
      </Button>
      <Button kind={danger ? 'danger' : 'main'} data-first={!danger || undefined} onClick={() => answer(true)}>
        {action}
      </Button>
    </>
  )
  return (
    <Dialog key={title} title={title} question footer={footer} onClose={() => answer(false)}>
      {text}
    </Dialog>
  )
}
