import { lexer } from 'marked'
import { memo, useMemo } from 'react'
import { withoutFrontMatter } from '#shared/markdown/index.ts'
import { renderMarkdownNode, ShownNote } from './render-markdown-node.tsx'
import styles from './scroll.module.css'

/** A day that is only read. */
export const ScrollDayMarkdown = memo(function ScrollDayMarkdown({ path, content }: { path: string; content: string }) {
  const tokens = useMemo(() => lexer(withoutFrontMatter(content.replaceAll('\r\n', '\n'))), [content])
  if (tokens.every(({ type }) => type === 'space'))
    return <p className={styles.nothing}>Nothing was written this day.</p>
  return (
    <ShownNote value={path}>
      <div className={styles.text}>{tokens.map((token, at) => renderMarkdownNode(token, at))}</div>
    </ShownNote>
  )
})
