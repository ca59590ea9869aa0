import type { CSSProperties } from 'react'
import { moveAlong, VirtualList } from '#core/ui/index.ts'
import { editorPanelsController, editorPanelsStore } from '#core/workspace/index.ts'
import type { NotePartProps } from '../screen/note-parts.ts'
import styles from './panels.module.css'
import { NothingFound, SidePanel } from './side-panel.tsx'

/** Without the targets of links, which stand before the words in many documents and can't be seen in the note. */
const withoutTargets = (text: string) => text.replace(/<a\b[^<>]*><\/a>\s*/gi, '') || text

/** The headings of the note; each leads to its line. */
export function OutlinePanel({ editor }: NotePartProps) {
  const headings = editorPanelsStore((state) => state.outlinePanel.headings)
  return (
    <SidePanel
      title="Outline"
      count={headings.length}
      className={styles.outline}
      onClose={editorPanelsController.toggleOutline}
    >
      {headings.length === 0 ? (
        <NothingFound title="No headings found">Add headings using # syntax to see them here</NothingFound>
      ) : (
        <nav aria-label="Headings" onKeyDown={(event) => moveAlong(event, { upright: true })}>
          <VirtualList items={headings} rowHeight="calc(var(--row) - 2px)" keyOf={({ line }) => line}>
            {({ level, text, line }) => (
              <button
                type="button"
                className={`row ${styles[`level${Math.min(level, 3)}`]}`}
                style={{ '--level': level } as CSSProperties}
                onClick={() => {
                  editorPanelsController.outlineHeadingClicked(level)
                  editor.scrollToLine(line, 'heading')
                }}
              >
                <i aria-hidden>{'#'.repeat(level)}</i>
                <span className="cut">{withoutTargets(text)}</span>
              </button>
            )}
          </VirtualList>
        </nav>
      )}
    </SidePanel>
  )
}
