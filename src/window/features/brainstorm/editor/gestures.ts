import type { MouseEvent, PointerEvent as PressEvent } from 'react'
import type { BrainstormBoard, BrainstormNode, Rectangle } from '#shared/brainstorm/index.ts'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'
import { collectDragGroup, type DragMember } from '../geometry/frames.ts'
import { rectFromPoints, rectsIntersect } from '../geometry/rectangles.ts'
import { snapNodePosition } from '../geometry/snapping.ts'
import { resized, withBox, withFramesAssigned, withMoved, type ResizeHandle } from './board-changes.ts'
import type { Pointer } from './board-camera.ts'
import { newFrame, newTextCard, type BoardEditor } from './board-editor.ts'

/** A press that moves less is a click. */
const DRAG_THRESHOLD = 3

/** Puts the cursor where the user has clicked. */
function writeAt(area: HTMLTextAreaElement, { clientX, clientY }: Pointer): void {
  area.focus({ preventScroll: true })
  // What a new card says is there to be replaced.
  if (area.value === newTextCard.text) return area.select()
  const place = document.caretPositionFromPoint(clientX, clientY)
  const offset = place?.offsetNode === area ? place.offset : area.value.length
  area.setSelectionRange(offset, offset)
}

/** What presses on the canvas and on cards begin. */
export function createGestures(editor: BoardEditor) {
  const { document: boardDocument, camera, store } = editor
  const { takeFocus } = editor

  function startPan(press: PressEvent<HTMLElement>): void {
    const { clientX, clientY } = press
    const { viewport } = camera
    followPointer(
      press,
      (event) => {
        const [x, y] = [viewport.x + event.clientX - clientX, viewport.y + event.clientY - clientY]
        camera.show({ ...viewport, x, y })
      },
      undefined,
      [0, 1],
    )
  }

  function startMarquee(press: PressEvent<HTMLElement>): void {
    const start = editor.toBoard(press)
    followPointer(
      press,
      (event) => {
        const marquee = rectFromPoints(start, editor.toBoard(event))
        const inside = boardDocument.board.nodes.filter(
          (node) => node.type !== 'group' && rectsIntersect(marquee, node),
        )
        editor.selectCards(inside.map(({ id }) => id))
        store.setState({ marquee })
      },
      () => {
        store.setState({ marquee: null })
        editor.awaitText()
      },
    )
  }

  /** Returns whether the tool places cards. */
  function placeCard(at: Pointer): boolean {
    const { tool } = store.getState()
    if (tool !== 'text' && tool !== 'group') return false
    editor.setTool('select')
    editor.addCard({ ...(tool === 'text' ? newTextCard : newFrame), ...editor.toBoard(at) }, 'canvas')
    return true
  }

  function pressCanvas(press: PressEvent<HTMLElement>): void {
    const { tool } = store.getState()
    takeFocus()
    store.setState({ selectedEdge: null })
    // The browser would give the focus back to the canvas.
    if (placeCard(press)) return press.preventDefault()
    if (tool === 'select' && press.shiftKey) return startMarquee(press)
    editor.selectCards([])
    if (press.button === 1 || tool === 'select' || editor.isSpaceHeld) startPan(press)
  }

  /** Starts a text card where the user double-clicks the empty canvas. */
  function doubleClick(event: MouseEvent<HTMLElement>): void {
    if ((event.target as Element).closest('[data-brainstorm-node-id], [data-brainstorm-edge]')) return
    editor.addCard({ ...newTextCard, ...editor.toBoard(event) }, 'canvas')
  }

  /** `onEnd` gets whether the cards were moved. */
  function startDrag(
    press: PressEvent<HTMLElement>,
    members: readonly DragMember[],
    onEnd: (isMoved: boolean) => void,
  ): void {
    const ids = new Set(members.map(({ id }) => id))
    const first = boardDocument.board.nodes.find(({ id }) => id === members[0]?.id)
    const start = editor.toBoard(press)
    const { clientX, clientY } = press
    let isMoved = false
    followPointer(
      press,
      (event) => {
        isMoved ||= Math.hypot(event.clientX - clientX, event.clientY - clientY) >= DRAG_THRESHOLD
        if (!isMoved || !first) return
        const { x, y } = editor.toBoard(event)
        const box = { ...first, x: first.x + x - start.x, y: first.y + y - start.y }
        const { snapX, snapY, guides } = snapNodePosition(ids, box, boardDocument.board.nodes)
        const by = { x: (snapX ?? box.x) - first.x, y: (snapY ?? box.y) - first.y }
        boardDocument.update((board) => withMoved(board, members, by), members)
        store.setState({ guides })
      },
      (how) => {
        const settled = (board: BrainstormBoard) =>
          how === 'escaped' ? withMoved(board, members, { x: 0, y: 0 }) : withFramesAssigned(board, ids)
        if (isMoved) boardDocument.update(settled, members)
        store.setState({ guides: [] })
        onEnd(isMoved)
      },
    )
  }

  function pressCard(press: PressEvent<HTMLElement>, card: BrainstormNode): void {
    // The middle button pans wherever it is pressed.
    if (press.button === 1) return
    press.stopPropagation()
    const target = press.target as Element
    if (press.button !== 0 || target.closest('button, a')) return
    const { selectedCards } = store.getState()
    const isSelected = selectedCards.has(card.id)
    const text = target.closest('textarea, .cm-editor')
    // In a text field that the user is editing, the pointer selects text.
    if (text?.matches('.cm-editor') || (text === document.activeElement && editor.isWriting(text))) {
      if (!isSelected) editor.selectCards([card.id])
      return
    }
    if (press.shiftKey || press.ctrlKey || press.metaKey) {
      press.preventDefault()
      takeFocus()
      const others = [...selectedCards].filter((id) => id !== card.id)
      editor.selectCards(isSelected ? others : [...others, card.id])
      return
    }
    const members = collectDragGroup(card, [...selectedCards], boardDocument.board.nodes)
    if (isSelected) store.setState({ selectedEdge: null })
    else editor.selectCards([card.id])
    const { clientX, clientY } = press
    takeFocus()
    startDrag(press, members, (isMoved) => {
      if (!isMoved && text instanceof HTMLTextAreaElement) return writeAt(text, { clientX, clientY })
      // To the user, the inside of a frame is canvas.
      if (isMoved || card.type !== 'group' || !placeCard({ clientX, clientY })) editor.awaitText()
    })
  }

  function pressResize(press: PressEvent<HTMLElement>, card: BrainstormNode, handle: ResizeHandle): void {
    press.stopPropagation()
    const start = editor.toBoard(press)
    const act = {}
    const resizeTo = (box: Rectangle) => boardDocument.update((board) => withBox(board, card.id, box), act)
    followPointer(
      press,
      (event) => {
        const { x, y } = editor.toBoard(event)
        resizeTo(resized(card, handle, { x: x - start.x, y: y - start.y }))
      },
      (how) => {
        const { x, y, width, height } = card
        if (how === 'escaped') resizeTo({ x, y, width, height })
      },
    )
  }

  return { pressCanvas, doubleClick, pressCard, pressResize }
}
