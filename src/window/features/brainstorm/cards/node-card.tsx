import { ArrowUpRight } from 'lucide-react'
import { memo, useLayoutEffect, useRef, useState, type PointerEvent } from 'react'
import { ANCHOR_SIDES, type AnchorSide, type BrainstormNode } from '#shared/brainstorm/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { IconButton, isLeftForNow } from '#core/ui/index.ts'
import { vaultTree } from '#core/workspace/index.ts'
import { RESIZE_HANDLES, type ResizeHandle } from '../editor/board-changes.ts'
import { findCardFile, nodeVaultPath } from '../links/file-cards.ts'
import { linkAddressOf } from '../links/link-cards.ts'
import { CardBody, GreyLines } from './card-body.tsx'
import { useFocusWhenNew } from './use-focus-when-new.ts'
import styles from './cards.module.css'

type Press = PointerEvent<HTMLElement>

/** Has to stay the same object, or all cards are rendered with each movement of one. */
export interface CardActions {
  onPointerDown(press: Press, card: BrainstormNode): void
  onResizePointerDown(press: Press, card: BrainstormNode, handle: ResizeHandle): void
  onConnectPointerDown(press: Press, card: BrainstormNode, side: AnchorSide): void
  onOpen(card: BrainstormNode): void
  onRename(frame: BrainstormNode): void
  onTextChange(id: string, text: string): void
  onNewCardLeft(): void
  /** Something in a card that is not selected has got the focus. */
  onFocus(id: string): void
}

interface BrainstormNodeCardProps {
  node: BrainstormNode
  isSelected: boolean
  /** Its field has the focus, so that an input method takes the first key. */
  isNew: boolean
  /** For a frame, the number of cards in it. */
  childCount: number
  vaultPath: string | null
  /** False when the board is so small that no text can be read. */
  isReadable: boolean
  actions: CardActions
}

function Handles({ node, actions }: Pick<BrainstormNodeCardProps, 'node' | 'actions'>) {
  return (
    <>
      {RESIZE_HANDLES.map((handle) => (
        <i
          key={handle}
          className={styles.resize}
          data-resize-handle={handle}
          onPointerDown={(press) => actions.onResizePointerDown(press, node, handle)}
        />
      ))}
      {ANCHOR_SIDES.map((side) => (
        <button
          key={side}
          type="button"
          className={styles.connect}
          aria-label="Connect from this card"
          data-tip="Connect from this card"
          data-connect-handle={side}
          tabIndex={-1}
          onPointerDown={(press) => actions.onConnectPointerDown(press, node, side)}
        />
      ))}
    </>
  )
}

/** A card that is left shows its beginning again: only a selected card can be scrolled. */
function useScrolledBack(isSelected: boolean) {
  const body = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (isSelected) return
    for (const part of body.current?.querySelectorAll('textarea, .cm-scroller') ?? []) part.scrollTop = 0
  }, [isSelected])
  return body
}

export const BrainstormNodeCard = memo(function BrainstormNodeCard(props: BrainstormNodeCardProps) {
  const { node, isSelected, isNew, childCount, vaultPath, isReadable, actions } = props
  const [isReached, setReached] = useState(false)
  const body = useScrolledBack(isSelected)
  const card = useFocusWhenNew(isNew)
  const file = nodeVaultPath(node)
  const path = vaultTree(() => findCardFile(node, vaultPath))
  const title = node.title || (file && displayName(file)) || node.ref?.url || ''
  const isFrame = node.type === 'group'
  const address = linkAddressOf(node)
  // Frames and pictures tell even from afar where things are.
  const isDrawn = isReadable || isFrame || node.type === 'image'
  const open = () => actions.onOpen(node)
  const className = [
    styles.card,
    isFrame && styles.group,
    isSelected && styles.selected,
    node.parentFrameId && styles.framed,
  ]
  return (
    <div
      ref={card}
      className={className.filter(Boolean).join(' ')}
      style={{ left: node.x, top: node.y, width: node.width, height: node.height }}
      data-brainstorm-node-id={node.id}
      onPointerDown={(press) => actions.onPointerDown(press, node)}
      onPointerEnter={() => setReached(true)}
      onPointerLeave={() => setReached(false)}
      onFocus={() => !isSelected && actions.onFocus(node.id)}
      onBlur={(event) => isNew && !isLeftForNow(event) && actions.onNewCardLeft()}
      onDoubleClick={({ target }) => {
        // In a text this selects a word.
        if ((target as Element).closest('textarea, .cm-editor, button')) return
        if (isFrame) actions.onRename(node)
        else open()
      }}
    >
      {isDrawn ? (
        <>
          {(title || isFrame || file) && (
            <header>
              <span className="cut">{title}</span>
              {isFrame && <small>{`${childCount} ${childCount === 1 ? 'item' : 'items'}`}</small>}
              {(file || address) && <IconButton small turns icon={ArrowUpRight} label="Open" onClick={open} />}
            </header>
          )}
          <div ref={body} className={styles.body}>
            <CardBody
              node={node}
              title={title}
              path={path}
              vaultPath={vaultPath}
              address={address}
              hasChildren={childCount > 0}
              onOpen={open}
              onTextChange={(text) => actions.onTextChange(node.id, text)}
            />
          </div>
        </>
      ) : (
        <GreyLines letters={node.text?.length ?? 120} width={node.width} />
      )}
      {(isReached || isSelected) && <Handles node={node} actions={actions} />}
    </div>
  )
})
