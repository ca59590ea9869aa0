import { CircleCheck, CircleX, Info, TriangleAlert } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { create } from 'zustand'
import { Button } from './button.tsx'
import { leadBackFrom } from '../../focus/focus-trail.ts'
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

/**
 * Shows a message. Only the toast host and the page with all components use this; other code calls
 * `uiController.showToast`.
 */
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
    <span>{text}</span>
    {action && <Button onClick={action.run}>{action.label}</Button>}
  </div>
)

/** Disappears after 3 s, or 8 s with an action. Hovering or focusing it stops the timer. */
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
      // The action may depend on where the user is.
      leadBackFrom(document.querySelector('.messages'))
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

/** Rendered once, at the root. Its children, such as the indexing status, are shown below the messages. */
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
