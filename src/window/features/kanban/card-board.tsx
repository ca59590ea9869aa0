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

function placed(order: CardOrder, id: string, column: string, before: string | undefined): CardOrder {
  const rest = Object.entries(order).map(([key, ids]) => [key, ids.filter((other) => other !== id)] as const)
  const next = Object.fromEntries(rest)
  const ids = next[column]!
  ids.splice(before === undefined ? ids.length : ids.indexOf(before), 0, id)
  return next
}

/** The card goes above or below the one under the pointer, by the half that it is over; below all, it is the last. */
function draggedOver(order: CardOrder, { source, target, position }: DragOverEvent['operation']): CardOrder {
  const [id, over] = [String(source?.id), String(target?.id)]
  const { y } = position.current
  if (!source || !target?.element || id === over) return order
  if (order[over]) {
    const first = target.element.querySelector('li')
    const isAbove = first && y < first.getBoundingClientRect().top
    return placed(order, id, over, isAbove ? order[over].find((other) => other !== id) : undefined)
  }
  const column = placeOf(order, over)?.column
  if (!column) return order
  const { top, height } = target.element.getBoundingClientRect()
  const others = order[column]!.filter((other) => other !== id)
  return placed(order, id, column, y < top + height / 2 ? over : others[others.indexOf(over) + 1])
}

/** Columns of cards that are moved by mouse or keyboard: Space takes and drops a card, arrows carry it. */
export function CardBoard({ order, onDrop, preview, children }: CardBoardProps) {
  const [dragged, setDragged] = useState<CardOrder | null>(null)
  const latest = useRef<CardOrder>(order)

  function show(next: CardOrder) {
    if (JSON.stringify(next) === JSON.stringify(latest.current)) return
    latest.current = next
    setDragged(next)
  }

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
      onDragMove={({ operation }) => {
        if (operation.activatorEvent instanceof PointerEvent) show(draggedOver(latest.current, operation))
      }}
      onDragOver={(event) => {
        const { activatorEvent, target } = event.operation
        const isColumn = order[String(target?.id)] !== undefined
        if (!(activatorEvent instanceof PointerEvent) && !isColumn)
          return show(move(latest.current as Record<string, string[]>, event))
        event.preventDefault()
        show(draggedOver(latest.current, event.operation))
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
      {footer || (count === 0 && <p className={styles.empty}>No tasks</p>)}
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
