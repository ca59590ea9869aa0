import { useLayoutEffect, useRef, useState } from 'react'
import type { ShownMessage } from '../conversation.ts'
import { AskBrainMessageBubble, type MessageActions } from './message-bubble.tsx'
import styles from './messages.module.css'

interface MessageListProps extends MessageActions {
  messages: readonly ShownMessage[]
  loading: boolean
  /** Whether the list also scrolls along with the text of an answer. */
  followsText?: boolean
}

/** In pixels. If the end is further away than this, the user is reading earlier messages. */
const READING_DISTANCE = 300

export function AskBrainMessageList({ messages, loading, followsText, ...actions }: MessageListProps) {
  const list = useRef<HTMLDivElement>(null)
  const count = messages.length
  const text = followsText && messages
  // Another chat begins with another question.
  const first = messages[0]?.content
  const [askedIn, setAskedIn] = useState<string>()
  if (loading && askedIn !== first) setAskedIn(first)
  // The answer comes in below the question, which moves up for it.
  const hasRoom = !followsText && askedIn === first
  useLayoutEffect(() => void list.current?.scrollTo(0, list.current.scrollHeight), [count, text, first])
  useLayoutEffect(() => {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = list.current ?? {}
    if (loading || scrollHeight - scrollTop - clientHeight < READING_DISTANCE) list.current?.scrollTo(0, scrollHeight)
  }, [loading])
  return (
    <div className={styles.list} ref={list} role="log" aria-label="Conversation" aria-busy={loading} tabIndex={0}>
      <div className={`${styles.column} ${hasRoom ? styles.roomy : ''}`}>
        {messages.map((message, index) => (
          <AskBrainMessageBubble key={index} message={message} isLast={!loading && index === count - 1} {...actions} />
        ))}
      </div>
    </div>
  )
}
