import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { useClock } from '#core/lib/index.ts'
import { Badge, Button } from '#core/ui/index.ts'
import type { MarkdownEditor } from '#editor/screen/markdown-editor.ts'
import { countWords } from '#shared/notes/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { ScrollDayMarkdown } from './scroll-day-markdown.tsx'
import { scrollDayLabel } from './scroll-timeline.ts'
import styles from './scroll.module.css'

/** The pane's own editor, with all that belongs to it, for as long as the day is the open one. */
function LiveText({ editor, path }: { editor: MarkdownEditor; path: string }) {
  const place = useRef<HTMLDivElement>(null)
  const isShown = useStore(editor.shown, (shown) => shown.state === 'loaded' && shown.path === path)
  useLayoutEffect(() => {
    editor.placeIn(place.current!)
    return () => editor.placeIn()
  }, [editor])
  useEffect(() => {
    // A day that was opened by a button that has gone since.
    if (isShown && document.activeElement === document.body) editor.view.focus()
  }, [editor, isShown])
  return (
    <>
      {!isShown && <p className={styles.nothing}>Loading note...</p>}
      <div ref={place} className={`note-surface ${styles.live}`} hidden={!isShown} />
    </>
  )
}

function WordCount({ text }: { text: string }) {
  const words = useMemo(() => countWords(text), [text])
  return <span className="number">{words} words</span>
}

const LiveWordCount = ({ editor }: { editor: MarkdownEditor }) => (
  <WordCount text={useStore(editor.shown, (shown) => shown.text)} />
)

interface DailyNoteScrollDayProps {
  entry: DailyNoteEntry
  /** Undefined until it is read. */
  content: string | undefined
  /** Given for the open day. */
  editor: MarkdownEditor | undefined
  onEdit(path: string): void
  onOpen(path: string): void
}

export function DailyNoteScrollDay({ entry, content, editor, onEdit, onOpen }: DailyNoteScrollDayProps) {
  const { date, path, filename } = entry
  const today = useClock(todayDateString)
  let body = <p className={styles.nothing}>Loading note...</p>
  if (editor) body = <LiveText editor={editor} path={path} />
  else if (content !== undefined) body = <ScrollDayMarkdown path={path} content={content} />
  return (
    <section
      className={`${styles.day} near-here`}
      aria-label={entry.dateLabel}
      data-daily-note-scroll-day={date}
      data-daily-note-scroll-path={path}
      data-active={editor !== undefined}
    >
      <header>
        <h2>{date}</h2>
        <span>{scrollDayLabel(entry, today)}</span>
        {editor ? (
          <Badge accent>Editing</Badge>
        ) : (
          <Button kind="plain" className="near" onClick={() => onEdit(path)}>
            Edit this day
          </Button>
        )}
        <Button kind="plain" className="near" onClick={() => onOpen(path)}>
          Open note
        </Button>
      </header>
      {body}
      <footer>
        <span className="cut">{filename}</span>
        {editor ? <LiveWordCount editor={editor} /> : content !== undefined && <WordCount text={content} />}
      </footer>
    </section>
  )
}
