import { CircleCheck, CircleX, Info, TriangleAlert } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { create } from 'zustand'
import { Button } from './button.tsx'
import { Icon } from './icon.tsx'
import './toast.css'

export type Tone = 'success' | 'info' | 'warning' | 'error'

export interface Message {
  id: number
  tone: Tone
  text: string
  action?: { label: string; run(): void }
}

const icons = { success: CircleCheck, info: Info, warning: TriangleAlert, error: CircleX }

export const useMessages = create<{ messages: Message[] }>(() => ({ messages: [] }))

let lastId = 0

const drop = (id: number) =>
  useMessages.setState(({ messages }) => ({ messages: messages.filter((one) => one.id !== id) }))

/** Shows a message without a workspace around it; all others use `uiController.showToast`. The same text replaces its older copy. */
export function showMessage(tone: Tone, text: string, action?: Message['action']): () => void {
  const id = ++lastId
  useMessages.setState(({ messages }) => ({
    messages: [...messages.filter((one) => one.text !== text), { id, tone, text, action }].slice(-3),
  }))
  return () => drop(id)
}

export const Toast = ({ tone, text, action }: Omit<Message, 'id'>) => (
  <div className={`toast ${tone}`} role={tone === 'error' ? 'alert' : 'status'}>
    <Icon of={icons[tone]} />
    <span className="cut">{text}</span>
    {action && <Button onClick={action.run}>{action.label}</Button>}
  </div>
)

/** Goes after 3 s, or 8 s when there is something to press; waits while the pointer or the focus is on it. */
function TimedToast({ id, action, ...message }: Message) {
  const [held, setHeld] = useState(false)
  const time = action ? 8000 : 3000
  useEffect(() => {
    if (held) return
    const timer = setTimeout(drop, time, id)
    return () => clearTimeout(timer)
  }, [held, id, time])
  const act = action && {
    label: action.label,
    run() {
      drop(id)
      action.run()
    },
  }
  return (
    <div
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
    >
      <Toast {...message} action={act} />
    </div>
  )
}

/** Stands once beside the program's root; what is given to it, such as the indexing pill, stands below the messages. */
export function MessageLayer({ children }: { children?: ReactNode }) {
  const messages = useMessages((state) => state.messages)
  return (
    <div className="messages" data-floating>
      {messages.map((message) => (
        <TimedToast key={message.id} {...message} />
      ))}
      {children}
    </div>
  )
}
