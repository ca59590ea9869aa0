import { memo, useMemo, type MouseEvent } from 'react'
import { sanitizeHtml } from '#core/markdown/sanitize-html.ts'
import { shellController } from '#core/platform/index.ts'
import { answerBlocks, answerBlockHtml } from './answer-blocks.ts'
import styles from './messages.module.css'

/** The page itself goes nowhere. */
function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  void shellController.openExternal(link.href)
}

const AnswerBlock = memo(function AnswerBlock({ text, hasCaret }: { text: string; hasCaret: boolean }) {
  // The browser makes an empty paragraph of one that ends after a list.
  const html = useMemo(() => sanitizeHtml(answerBlockHtml(text)).replaceAll('<p></p>', ''), [text])
  return <div className={hasCaret ? styles.caret : undefined} dangerouslySetInnerHTML={{ __html: html }} />
})

export function AskBrainAnswerBody({ text, streaming = false }: { text: string; streaming?: boolean }) {
  const blocks = useMemo(() => answerBlocks(text), [text])
  return (
    <div className={styles.body} onClick={followLink}>
      {blocks.map((block, index) => (
        <AnswerBlock key={index} text={block} hasCaret={streaming && index === blocks.length - 1} />
      ))}
    </div>
  )
}
