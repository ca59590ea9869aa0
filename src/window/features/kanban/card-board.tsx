import { Accessibility, PointerActivationConstraints } from '@dnd-kit/dom'
import {
  DragDropProvider,
  DragOverlay,
  KeyboardSensor,
  PointerSensor,
  useDraggable,
  type DragEndEvent,
  type DragMoveEvent,
} from '@dnd-kit/react'
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type ComponentProps,
  type ReactNode,
  type SyntheticEvent,
} from 'react'
import { flushSync } from 'react-dom'
import { leaveText } from '#core/notes/index.ts'
import { CARD_HANDLE, HeldCardContext, type CardPlace, type HeldCard } from './lane.tsx'
import styles from './kanban.module.css'

/** The ids of the cards in each column. */
export type CardOrder = Readonly<Record<string, readonly string[]>>

export interface CardBoardProps {
  order: CardOrder
  /** Called when a card is taken, and the returned function once it is dropped. */
  hold?(id: string): () => void
  /** Also called if the card is dropped at its old place. */
  onDrop(id: string, to: CardPlace, from: CardPlace): void
  textOf(id: string): string
  /** The columns, each a `Lane`. */
  children: ReactNode
}

const dropAnimation = { duration: 200, easing: 'cubic-bezier(0.2, 0, 0, 1)' }

const sensors = [
  PointerSensor.configure({ activationConstraints: [new PointerActivationConstraints.Distance({ value: 5 })] }),
  // Enter opens the card's text.
  KeyboardSensor.configure({ keyboardCodes: { ...KeyboardSensor.defaults.keyboardCodes, start: ['Space'] } }),
]

const silence = () => undefined

/** The toolkit would read out the ids of the cards; the board announces itself where a card is. */
const plugins: ComponentProps<typeof DragDropProvider>['plugins'] = (defaults) => [
  ...defaults.filter((plugin) => plugin !== Accessibility),
  Accessibility.configure({ announcements: { dragstart: silence, dragend: silence } }),
]

interface Grip {
  id: string
  card: HTMLElement
  handle: HTMLElement
}

/**
 * Only a card that is about to be dragged is registered with the drag library, since hundreds of cards would slow down
 * every frame.
 */
function GrippedCard({ id, card, handle, onLanded }: Grip & { onLanded(): void }) {
  const { isDragSource } = useDraggable({ id, element: card, handle })
  const landed = useEffectEvent(onLanded)
  useEffect(() => {
    if (isDragSource) return () => landed()
  }, [isDragSource])
  return null
}

function gripOf(lanes: HTMLElement, id: string): Grip | null {
  const card = lanes.querySelector<HTMLElement>(`[data-card="${CSS.escape(id)}"]`)
  const handle = card?.querySelector<HTMLElement>(`[${CARD_HANDLE}]`)
  return card && handle ? { id, card, handle } : null
}

function placeIn(order: CardOrder, id: string): CardPlace | null {
  for (const [column, ids] of Object.entries(order)) if (ids.includes(id)) return { column, index: ids.indexOf(id) }
  return null
}

/** Above the first card whose middle is below the pointer. */
function placeUnder(lanes: HTMLElement, x: number, y: number, id: string): CardPlace | null {
  for (const lane of lanes.querySelectorAll<HTMLElement>('[data-lane]')) {
    const { left, right } = lane.getBoundingClientRect()
    if (x < left || x > right) continue
    const cards = [...lane.querySelectorAll<HTMLElement>('[data-card]')].filter(({ dataset }) => dataset.card !== id)
    const next = cards.findIndex((card) => {
      const { top, height } = card.getBoundingClientRect()
      return y < top + height / 2
    })
    return { column: lane.dataset.lane!, index: next === -1 ? cards.length : next }
  }
  return null
}

/** Columns of cards that are moved by mouse or keyboard: Space takes and drops a card, arrows carry it. */
export function CardBoard({ order, hold, onDrop, textOf, children }: CardBoardProps) {
  const lanes = useRef<HTMLDivElement>(null)
  const [grip, setGrip] = useState<Grip | null>(null)
  const [held, setHeld] = useState<HeldCard | null>(null)
  const [landings, setLandings] = useState(0)
  const heldId = held?.id
  const holdHere = useEffectEvent((id: string) => hold?.(id))
  useEffect(() => (heldId === undefined ? undefined : holdHere(heldId)), [heldId])
  const columns = Object.keys(order)
  const focused = held?.isByKeys ? held.place : grip && placeIn(order, grip.id)
  const place = focused ? `${columns.indexOf(focused.column) + 1}, ${focused.index + 1}` : ''
  /** Screen readers are told where the focused card is once it has moved, by whatever key or button. */
  const [told, setTold] = useState({ id: grip?.id, place, hasMoved: false })
  if (told.id !== grip?.id || told.place !== place) setTold({ id: grip?.id, place, hasMoved: told.id === grip?.id })

  function take({ target }: SyntheticEvent) {
    const handle = (target as Element).closest<HTMLElement>(`[${CARD_HANDLE}]`)
    const card = handle?.closest<HTMLElement>('[data-card]')
    if (!handle || !card || held) return
    leaveText()
    if (card === grip?.card) return
    // The drag library has to know the card before it gets the event of the same press.
    flushSync(() => setGrip({ id: card.dataset.card!, card, handle }))
  }

  function start(isByKeys: boolean) {
    const place = grip && placeIn(order, grip.id)
    if (!place) return
    setHeld({ id: grip.id, text: textOf(grip.id), place, height: grip.card.offsetHeight, isByKeys, isLanding: false })
  }

  function carry(event: DragMoveEvent) {
    if (!held) return
    const { by, to, operation } = event
    let place: CardPlace | null
    if (held.isByKeys) {
      event.preventDefault()
      const isMirrored = getComputedStyle(lanes.current!).direction === 'rtl'
      const side = Math.sign(by?.x ?? 0) * (isMirrored ? -1 : 1)
      const column = columns[columns.indexOf(held.place.column) + side] ?? held.place.column
      const last = order[column]!.filter((id) => id !== held.id).length
      const index = Math.max(0, Math.min(last, held.place.index + Math.sign(by?.y ?? 0)))
      place = { column, index }
    } else {
      const { x, y } = to ?? operation.position.current
      place = placeUnder(lanes.current!, x, y, held.id)
    }
    if (place && (place.column !== held.place.column || place.index !== held.place.index)) setHeld({ ...held, place })
  }

  function drop({ canceled, operation }: DragEndEvent) {
    if (!held) return
    const { id, place, isByKeys } = held
    const { x, y } = operation.position.current
    const from = placeIn(order, id)
    const isOverLane = isByKeys || placeUnder(lanes.current!, x, y, id) !== null
    flushSync(() => {
      setHeld(isByKeys ? null : { ...held, isLanding: true })
      if (!canceled && from && isOverLane) onDrop(id, place, from)
    })
    // In another column the card is a new element.
    const next = gripOf(lanes.current!, id)
    setGrip(next)
    next?.handle.focus({ preventScroll: true })
  }

  function land() {
    setHeld(null)
    setLandings((count) => count + 1)
  }

  return (
    <DragDropProvider
      sensors={sensors}
      plugins={plugins}
      onDragStart={({ operation }) => start(operation.activatorEvent instanceof KeyboardEvent)}
      onDragMove={carry}
      onDragEnd={drop}
    >
      <HeldCardContext value={held}>
        <div className={styles.lanes} ref={lanes} onPointerDownCapture={take} onFocusCapture={take}>
          {children}
        </div>
      </HeldCardContext>
      {grip && <GrippedCard key={grip.id} {...grip} onLanded={land} />}
      {/* The toolkit still hides the old one when the next card may be on its way. */}
      <DragOverlay key={landings} dropAnimation={dropAnimation}>
        {(source) => held && !held.isByKeys && <div className={styles.lifted}>{textOf(String(source.id))}</div>}
      </DragOverlay>
      <span className="hidden" role="status">
        {grip && place && (held?.isByKeys || told.hasMoved) && `${textOf(grip.id)}: ${place}`}
      </span>
    </DragDropProvider>
  )
}
