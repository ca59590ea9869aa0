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

/** As when many files can't be deleted. More would cover the window. */
const MOST_WARNINGS = 5

/**
 * Shows a message in the place of the one before. Those that have a button or warn stay for their time, since they may say
 * where unsaved words are. Each "Undo" takes back something else. Only the toast host and the page with all components use
 * this; other code calls `uiController.showToast`.
 */
export function showMessage(tone: Tone, text: string, action?: Message['action']): void {
  function stays(one: Message, at: number, all: readonly Message[]): boolean {
    if (one.action?.label === 'Undo') return true
    const warns = one.tone === 'warning' || one.tone === 'error'
    return one.text !== text && (Boolean(one.action) || (warns && all.length - at < MOST_WARNINGS))
  }
  const id = ++lastId
  useMessages.setState(({ messages }) => ({ messages: [...messages.filter(stays), { id, tone, text, action }] }))
}

export const Toast = ({ tone, text, action }: Omit<Message, 'id'>) => (
  <div className={`toast ${tone}`} role={tone === 'error' ? 'alert' : 'status'}>
    <Icon of={icons[tone]} />
    <span>{text}</span>
    {action && <Button onClick={action.run}>{action.label}</Button>}
  </div>
)

/**
 * Returns for how long a message is shown, in milliseconds. Slow readers need 80 for a character. Errors of scripts and servers
 * may be endless.
 */
export const readingTime = (text: string, least = 3000): number => Math.max(least, Math.min(text.length * 80, 20_000))

/** Disappears after 3 s, or 8 s with an action, but not before it can be read. Hovering or focusing it stops the timer. */
function TimedToast({ id, action, ...message }: Message) {
  const [held, setHeld] = useState(false)
  const time = readingTime(message.text, action && 8000)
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
