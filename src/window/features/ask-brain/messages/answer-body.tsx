import { memo, useMemo, type MouseEvent } from 'react'
import type { AskBrainSource } from '#core/ask-brain/index.ts'
import { sanitizeHtml } from '#core/markdown/sanitize-html.ts'
import { shellController } from '#core/platform/index.ts'
import { sourceIdOf } from './source-cards.tsx'
import { renderAnswer } from './render-answer.ts'
import styles from './messages.module.css'

/** The page itself goes nowhere. */
function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  void shellController.openExternal(link.href)
}

const AnswerBlock = memo(function AnswerBlock({ html, hasCaret }: { html: string; hasCaret: boolean }) {
  return (
    <div className={hasCaret ? styles.caret : undefined} dangerouslySetInnerHTML={{ __html: sanitizeHtml(html) }} />
  )
})

interface AnswerBodyProps {
  text: string
  sources: readonly AskBrainSource[]
  streaming?: boolean
}

export function AskBrainAnswerBody({ text, sources, streaming = false }: AnswerBodyProps) {
  // The sources are known after the answer.
  const blocks = useMemo(
    () => renderAnswer(text, sources.length ? sources.map(sourceIdOf) : undefined),
    [text, sources],
  )
  return (
    <div className={styles.body} onClick={followLink}>
      {blocks.map((html, index) => (
        <AnswerBlock key={index} html={html} hasCaret={streaming && index === blocks.length - 1} />
      ))}
    </div>
  )
}
