import { Frame, Group, Maximize, MousePointer2, Plus, Spline, Trash, Type, ZoomIn, ZoomOut } from 'lucide-react'
import { memo } from 'react'
import { useStore } from 'zustand'
import { IconButton, moveAlong, type IconShape } from '#core/ui/index.ts'
import type { BoardSaveState } from '../document/board-document.ts'
import { BRAINSTORM_TOOL_HINTS, BRAINSTORM_TOOL_LABELS, type BoardTool } from '../tools.ts'
import { newTextCard, type BoardEditor } from './board-editor.ts'
import styles from './board.module.css'

const TOOLS: [tool: BoardTool, icon: IconShape][] = [
  ['select', MousePointer2],
  ['text', Type],
  ['connect', Spline],
  ['group', Frame],
]

const SAVE_LABELS: Record<BoardSaveState, string> = { saved: 'Saved', saving: 'Saving', error: 'Save failed' }

function Zoom({ camera }: Pick<BoardEditor, 'camera'>) {
  const zoom = useStore(camera.store, ({ viewport }) => Math.round(viewport.zoom * 100))
  return <span className={`number ${styles.zoom}`}>{zoom}%</span>
}

interface BoardToolbarProps {
  editor: BoardEditor
  /** Null for a board that can't be saved. */
  saveState: BoardSaveState | null
}

export const BoardToolbar = memo(function BoardToolbar({ editor, saveState }: BoardToolbarProps) {
  const tool = useStore(editor.store, (state) => state.tool)
  const cardCount = useStore(editor.store, (state) => state.selectedCards.size)
  const hasSelection = useStore(editor.store, (state) => state.selectedEdge !== null || state.selectedCards.size > 0)
  const { camera } = editor
  const saveLabel = saveState ? SAVE_LABELS[saveState] : 'Not saved'
  return (
    <div className={styles.toolbar} role="toolbar" aria-label="Board" onKeyDown={(event) => moveAlong(event)}>
      {TOOLS.map(([id, icon]) => (
        <IconButton
          key={id}
          icon={icon}
          label={BRAINSTORM_TOOL_LABELS[id]}
          data-tip={BRAINSTORM_TOOL_HINTS[id]}
          pressed={tool === id}
          tabIndex={tool === id ? 0 : -1}
          onClick={() => editor.setTool(id)}
        />
      ))}
      <IconButton
        icon={Plus}
        label="Add text card"
        tabIndex={-1}
        onClick={() => editor.addCard(newTextCard, 'toolbar')}
      />
      <i />
      <IconButton icon={Maximize} label="Fit board" tabIndex={-1} onClick={camera.fit} />
      <IconButton icon={ZoomOut} label="Zoom out" data-repeats tabIndex={-1} onClick={camera.zoomOut} />
      <Zoom camera={camera} />
      <IconButton icon={ZoomIn} label="Zoom in" data-repeats tabIndex={-1} onClick={camera.zoomIn} />
      {hasSelection && <i />}
      {cardCount > 0 && (
        <IconButton icon={Group} label="Frame selected cards" tabIndex={-1} onClick={editor.frameSelectedCards} />
      )}
      {hasSelection && (
        <IconButton icon={Trash} label="Delete selected" tabIndex={-1} onClick={editor.deleteSelection} />
      )}
      <span className={styles.state}>
        {cardCount > 0 && <b>{cardCount} selected</b>}
        <span data-tip={BRAINSTORM_TOOL_HINTS[tool]}>{BRAINSTORM_TOOL_LABELS[tool]}</span>
        <span>{saveLabel}</span>
        {/* Screen readers hear only about problems, since they would otherwise speak after each change. */}
        <span className="hidden" role="status">
          {!['saved', 'saving'].includes(saveState ?? '') && saveLabel}
        </span>
      </span>
    </div>
  )
})
