import { Copy, FilePlus, RefreshCw, Sparkles } from 'lucide-react'
import { memo, useEffect, useState } from 'react'
import { answerForNote, askBrainController, describeCut } from '#core/ask-brain/index.ts'
import { copyToClipboard } from '#core/platform/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Dot } from '#core/ui/index.ts'
import { linkForeignEmbeds } from '#shared/markdown/index.ts'
import type { ShownMessage } from '../conversation.ts'
import { useHasAssistant } from '../use-has-assistant.ts'
import { AskBrainAnswerBody } from './answer-body.tsx'
import { AskBrainOrb } from './orb.tsx'
import { SourceCards } from './source-cards.tsx'
import { AskBrainThinkingIndicator } from './thinking-indicator.tsx'
import styles from './messages.module.css'

const COPIED_MS = 1200

function CopyButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  async function copy() {
    if (!(await copyToClipboard(await linkForeignEmbeds(text)))) return
    setCopied(true)
    askBrainController.messageCopied()
  }
  return (
    <Button kind="plain" icon={Copy} onClick={() => void copy()}>
      {isCopied ? 'Copied' : 'Copy'}
    </Button>
  )
}

export interface MessageActions {
  /** Beside a note, answers are neither kept nor asked for again. */
  onSaveAnswer?(answer: string): void
  onRegenerate(): void
}

interface AnswerActionsProps extends MessageActions {
  message: ShownMessage
}

function AnswerActions({ message, onSaveAnswer, onRegenerate }: AnswerActionsProps) {
  const { content, error, setupAction } = message
  const canKeep = onSaveAnswer && !error
  const hasAssistant = useHasAssistant()
  // What an answer asked for isn't stored with it.
  const needsSetup = setupAction === 'ai_settings' || (!error && !hasAssistant)
  if (!needsSetup && !error && !canKeep) return null
  return (
    <div className={styles.actions}>
      {needsSetup && (
        <Button icon={Sparkles} onClick={() => sendWindowEvent('open-ai-settings')}>
          Set up AI
        </Button>
      )}
      {canKeep && (
        <>
          <Button kind="plain" icon={FilePlus} onClick={() => onSaveAnswer(answerForNote(message))}>
            Continue in a note
          </Button>
          <CopyButton text={content} />
          <Button kind="plain" icon={RefreshCw} onClick={onRegenerate}>
            Regenerate
          </Button>
        </>
      )}
      {error && (
        <Button icon={RefreshCw} onClick={onRegenerate}>
          Try again
        </Button>
      )}
    </div>
  )
}

function disclosureOf(sources: NonNullable<ShownMessage['sources']>): string {
  if (sources[0]?.connector) return `Fetched from ${sources[0].title}`
  return `Drew on ${sources.length} ${sources.length === 1 ? 'note' : 'notes'}`
}

interface MessageBubbleProps extends MessageActions {
  message: ShownMessage
  isLast: boolean
}

export const AskBrainMessageBubble = memo(function AskBrainMessageBubble(props: MessageBubbleProps) {
  const { message, isLast, onRegenerate } = props
  const { role, content, sources = [], streaming, toolCallPending, error, cut } = message
  if (role === 'user')
    return (
      <>
        <p className={styles.question} dir="auto">
          {content}
        </p>
        {isLast && (
          <Button kind="plain" icon={RefreshCw} className={styles.retry} onClick={onRegenerate}>
            Retry answer
          </Button>
        )}
      </>
    )
  if (streaming && !content) return <AskBrainThinkingIndicator />
  return (
    <article className={`${styles.answer} ${error ? styles.failed : ''}`} role={error ? 'alert' : undefined}>
      <AskBrainOrb size={28} thinking={toolCallPending} />
      {sources.length > 0 && (
        <p className={`hint ${styles.disclosure}`}>
          <Dot />
          {disclosureOf(sources)}
        </p>
      )}
      <AskBrainAnswerBody text={content} sources={sources} streaming={streaming} />
      {cut && <p className={`hint ${styles.cut}`}>{describeCut(cut)}</p>}
      {!streaming && sources.length > 0 && !sources[0]!.connector && <SourceCards sources={sources} />}
      {isLast && !streaming && <AnswerActions {...props} />}
    </article>
  )
})
