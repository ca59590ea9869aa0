import { memo, useMemo, type MouseEvent } from 'react'
import type { AskBrainSource } from '#core/ask-brain/index.ts'
import { sanitizeHtml } from '#core/markdown/sanitize-html.ts'
import { shellController } from '#core/platform/index.ts'
import { sourceIdOf } from './source-cards.tsx'
import { answerBlocks, answerBlockHtml } from './answer-blocks.ts'
import styles from './messages.module.css'

/** The page itself goes nowhere. */
function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  void shellController.openExternal(link.href)
}

interface BlockProps {
  text: string
  /** The ids joined into one text, so that equal lists can be compared. Empty until the sources are known. */
  sourceIds: string
  hasCaret: boolean
}

const AnswerBlock = memo(function AnswerBlock({ text, sourceIds, hasCaret }: BlockProps) {
  const html = useMemo(
    // The browser makes an empty paragraph of one that ends after a list.
    () => sanitizeHtml(answerBlockHtml(text, sourceIds ? sourceIds.split(' ') : undefined)).replaceAll('<p></p>', ''),
    [text, sourceIds],
  )
  return <div className={hasCaret ? styles.caret : undefined} dangerouslySetInnerHTML={{ __html: html }} />
})

interface AnswerBodyProps {
  text: string
  sources: readonly AskBrainSource[]
  streaming?: boolean
}

export function AskBrainAnswerBody({ text, sources, streaming = false }: AnswerBodyProps) {
  const sourceIds = sources.map(sourceIdOf).join(' ')
  const blocks = useMemo(() => answerBlocks(text), [text])
  return (
    <div className={styles.body} onClick={followLink}>
      {blocks.map((block, index) => (
        <AnswerBlock
          key={index}
          text={block}
          sourceIds={sourceIds}
          hasCaret={streaming && index === blocks.length - 1}
        />
      ))}
    </div>
  )
}
