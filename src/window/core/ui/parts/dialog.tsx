import { X } from 'lucide-react'
import { useId, type CSSProperties, type ReactNode } from 'react'
import { create } from 'zustand'
import { Button, IconButton } from './button.tsx'
import { ModalLayer } from './modal-layer.tsx'
import './dialog.css'

export interface DialogProps {
  title: string
  onClose(): void
  /** The buttons, the most important one last. */
  footer?: ReactNode
  children?: ReactNode
  /** A question that wants an answer: no close button, and a click beside it does nothing. */
  question?: boolean
  /** A click beside the question means no. */
  clickAway?: boolean
  style?: CSSProperties
}

/** The look alone, for the page that shows the parts. */
export const DialogCard = ({
  title,
  onClose,
  footer,
  children,
  question,
  style,
  titleId,
}: DialogProps & { titleId?: string }) => (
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

export function Dialog(props: DialogProps) {
  const { onClose, question, clickAway = !question } = props
  const titleId = useId()
  return (
    <ModalLayer
      className={question ? 'veil priority' : 'veil'}
      focusFirst=".body :is(input, select, textarea, button), footer button"
      onPress={(onLayer) => onLayer && clickAway && onClose()}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.key === 'Escape') onClose()
      }}
    >
      <DialogCard {...props} titleId={titleId} />
    </ModalLayer>
  )
}

export interface Question {
  title: string
  text: ReactNode
  /** What the button says that does it. */
  action: string
  danger?: boolean
  cancel?: string
  /** A click beside it means no. */
  clickAway?: boolean
}

interface OpenQuestion {
  title: string
  text: ReactNode
  buttons: { label: string; kind: 'plain' | 'main' | 'danger' }[]
  /** The button that Escape stands for. */
  escape: number
  clickAway?: boolean
  answer(button: number): void
}

const useQuestions = create<{ open: OpenQuestion[] }>(() => ({ open: [] }))

/** Shows a question with any buttons, the most important one last; answers with the number of the chosen one. */
export const askWith = (question: Omit<OpenQuestion, 'answer'>): Promise<number> =>
  new Promise((resolve) => {
    const entry: OpenQuestion = {
      ...question,
      answer(button) {
        useQuestions.setState(({ open }) => ({ open: open.filter((other) => other !== entry) }))
        resolve(button)
      },
    }
    useQuestions.setState(({ open }) => ({ open: [...open, entry] }))
  })

/** Asks before something that can't be taken back. */
export async function ask({ title, text, action, danger, cancel = 'Cancel', clickAway }: Question): Promise<boolean> {
  const buttons = [
    { label: cancel, kind: 'plain' } as const,
    { label: action, kind: danger ? 'danger' : 'main' } as const,
  ]
  return (await askWith({ title, text, buttons, escape: 0, clickAway })) === 1
}

/** Stands once beside the program's root and draws the question that waits longest. */
export function QuestionLayer() {
  const question = useQuestions((state) => state.open[0])
  if (!question) return null
  const { title, text, buttons, escape, clickAway, answer } = question
  // Enter does what was asked for, unless that is dangerous.
  const first = buttons.at(-1)?.kind === 'danger' ? escape : buttons.length - 1
  const footer = buttons.map(({ label, kind }, number) => (
    <Button key={label} kind={kind} data-first={number === first || undefined} onClick={() => answer(number)}>
      {label}
    </Button>
  ))
  return (
    <Dialog
      key={title}
      title={title}
      question
      clickAway={clickAway ?? false}
      footer={footer}
      onClose={() => answer(escape)}
    >
      {text}
    </Dialog>
  )
}
