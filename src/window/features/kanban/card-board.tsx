import { PointerActivationConstraints } from '@dnd-kit/dom'
import { move } from '@dnd-kit/helpers'
import {
  DragDropProvider,
  DragOverlay,
  KeyboardSensor,
  PointerSensor,
  useDroppable,
  type DragEndEvent,
  type DragOverEvent,
} from '@dnd-kit/react'
import { useSortable } from '@dnd-kit/react/sortable'
import { useRef, useState, type ReactNode } from 'react'
import { Dot } from '#core/ui/index.ts'
import styles from './kanban.module.css'

/** The ids of the cards in each column. */
export type CardOrder = Readonly<Record<string, string[]>>

export interface CardPlace {
  column: string
  index: number
}

export interface CardBoardProps {
  order: CardOrder
  /** Also called when the card is back where it was. */
  onDrop(id: string, to: CardPlace, from: CardPlace): void
  /** What follows the pointer. */
  preview(id: string): ReactNode
  /** The columns, with the cards where they are at this moment of a drag. */
  children(order: CardOrder): ReactNode
}

const EASING = 'cubic-bezier(0.2, 0, 0, 1)'
const dropAnimation = { duration: 200, easing: EASING }

const sensors = [
  PointerSensor.configure({ activationConstraints: [new PointerActivationConstraints.Distance({ value: 5 })] }),
  // Enter opens the card's text.
  KeyboardSensor.configure({ keyboardCodes: { ...KeyboardSensor.defaults.keyboardCodes, start: ['Space'] } }),
]

function placeOf(order: CardOrder, id: string): CardPlace | null {
  for (const [column, ids] of Object.entries(order)) if (ids.includes(id)) return { column, index: ids.indexOf(id) }
  return null
}

function draggedOver(order: CardOrder, event: DragOverEvent): CardOrder {
  const { source, target } = event.operation
  const [id, column] = [String(source?.id), String(target?.id)]
  const ids = order[column]
  if (!source || !ids) return move(order as Record<string, string[]>, event)
  // The empty part of a column means its end.
  const others = Object.entries(order).map(([key, list]) => [key, list.filter((other) => other !== id)] as const)
  return { ...Object.fromEntries(others), [column]: [...ids.filter((other) => other !== id), id] }
}

/** Columns of cards that are moved by mouse or keyboard: Space takes and drops a card, arrows carry it. */
export function CardBoard({ order, onDrop, preview, children }: CardBoardProps) {
  const [dragged, setDragged] = useState<CardOrder | null>(null)
  const latest = useRef<CardOrder>(order)

  function drop({ operation, canceled }: DragEndEvent) {
    setDragged(null)
    const id = String(operation.source?.id)
    const [from, to] = [placeOf(order, id), placeOf(latest.current, id)]
    if (!canceled && operation.target && from && to) onDrop(id, to, from)
  }

  return (
    <DragDropProvider
      sensors={sensors}
      onDragStart={() => {
        latest.current = order
        setDragged(order)
      }}
      onDragOver={(event) => {
        latest.current = draggedOver(latest.current, event)
        setDragged(latest.current)
      }}
      onDragEnd={drop}
    >
      <div className={styles.lanes}>{children(dragged ?? order)}</div>
      <DragOverlay dropAnimation={dropAnimation}>
        {(source) => <div className={styles.lifted}>{preview(String(source.id))}</div>}
      </DragOverlay>
    </DragDropProvider>
  )
}

export interface LaneProps {
  id: string
  title: ReactNode
  tint?: string
  count: number
  /** At the end of the header. */
  tools?: ReactNode
  /** Below the cards. */
  footer?: ReactNode
  children: ReactNode
}

export function Lane({ id, title, tint, count, tools, footer, children }: LaneProps) {
  const { ref } = useDroppable({ id, accept: 'card', collisionPriority: 1 })
  return (
    <section className={styles.lane} ref={ref}>
      <header>
        <Dot tint={tint} />
        {title}
        <span className={`number ${styles.count}`}>{count}</span>
        {tools}
      </header>
      {count > 0 && <ul>{children}</ul>}
      {footer ?? (count === 0 && <p className={styles.empty}>No tasks</p>)}
    </section>
  )
}

export interface CardSlotProps {
  id: string
  place: CardPlace
  isFixed?: boolean
  className?: string
  /** `handle` goes to the element by which pointer and keyboard take the card. */
  children(handle: (element: Element | null) => void): ReactNode
}

/** One card in its column. While it is dragged, a gap of its size stays. */
export function CardSlot({ id, place: { column, index }, isFixed, className = '', children }: CardSlotProps) {
  const { ref, handleRef, isDragSource } = useSortable({
    id,
    index,
    group: column,
    type: 'card',
    accept: 'card',
    disabled: isFixed,
    transition: dropAnimation,
  })
  return (
    <li ref={ref} className={`near-here ${styles.card} ${isDragSource ? styles.gap : ''} ${className}`} data-card={id}>
      {children(handleRef)}
    </li>
  )
}

/** Grey, blue and green, by the column's place. */
export const LANE_TINTS = ['var(--text-3)', 'var(--info)', 'var(--success)']
