import { Marked } from 'marked'
import { memo, useMemo } from 'react'
import { lineOptions, withShortBlanks } from '#core/markdown/line-tokenizer.ts'
import { useSetting } from '#core/settings/index.ts'
import { withoutFrontMatter } from '#shared/markdown/index.ts'
import { renderMarkdownNode, ShownNote } from './render-markdown-node.tsx'
import styles from './scroll.module.css'

/** A day that is only read. */
export const ScrollDayMarkdown = memo(function ScrollDayMarkdown({ path, content }: { path: string; content: string }) {
  const [strictLineBreaks] = useSetting('editor.strictLineBreaks')
  const tokens = useMemo(() => {
    const marked = new Marked().setOptions(lineOptions(strictLineBreaks))
    return marked.lexer(withShortBlanks(withoutFrontMatter(content.replaceAll('\r\n', '\n'))))
  }, [content, strictLineBreaks])
  if (tokens.every(({ type }) => type === 'space'))
    return <p className={styles.nothing}>Nothing was written this day.</p>
  return (
    <ShownNote value={path}>
      <div className={styles.text}>{tokens.map((token, at) => renderMarkdownNode(token, at))}</div>
    </ShownNote>
  )
})
