import { createContext, use, useState, type ReactElement, type ReactNode } from 'react'
import { Dot, whenNear } from '#core/ui/index.ts'
import styles from './kanban.module.css'

export interface CardPlace {
  column: string
  /** Counts the other cards of the column. */
  index: number
}

/** The card that is being dragged, and where it would be dropped. */
export interface HeldCard {
  id: string
  text: string
  place: CardPlace
  height: number
  isByKeys: boolean
  /** The card was dropped, and its picture is moving to its place. */
  isLanding: boolean
}

export const HeldCardContext = createContext<HeldCard | null>(null)

/** Marks the element by which pointer and keyboard take a card. */
export const CARD_HANDLE = 'data-card-handle'

/** Grey, blue and green, by the column's place. */
export const LANE_TINTS = ['var(--text-3)', 'var(--info)', 'var(--success)']

/** The number of cards that are rendered when the end comes near. */
const CARDS_AT_ONCE = 30

/** The room that a card would take. */
const Gap = ({ text, height, isByKeys, isAlone }: HeldCard & { isAlone: boolean }) => (
  <li
    className={`${styles.gap} ${isByKeys ? styles.carried : styles.open}`}
    style={{ height }}
    dir="auto"
    ref={isByKeys ? (gap) => gap?.scrollIntoView({ block: 'nearest', inline: 'nearest' }) : undefined}
  >
    {isByKeys ? text : isAlone && 'Drop here'}
  </li>
)

export interface LaneProps {
  id: string
  title: ReactNode
  tint?: string
  /** At the end of the header. */
  tools?: ReactNode
  /** Below the cards. */
  footer?: ReactNode
  /** Without cards, the footer fills it. */
  isInUse?: boolean
  /** Each with the card's id as its key. */
  cards: readonly ReactElement[]
}

export function Lane({ id, title, tint, tools, footer, isInUse, cards }: LaneProps) {
  const held = use(HeldCardContext)
  const [limit, setLimit] = useState(CARDS_AT_ONCE)
  // Cards that come later would push it out of sight.
  if (isInUse && limit < cards.length) setLimit(Infinity)
  const list = cards.slice(0, limit)
  const source = held ? cards.findIndex(({ key }) => key === held.id) : -1
  const hasGap = held !== null && !held.isLanding && held.place.column === id
  const count = cards.length + (hasGap ? 1 : 0) - (source !== -1 && !held?.isLanding ? 1 : 0)
  if (hasGap) {
    const { index } = held.place
    const gap = <Gap key="gap" {...held} isAlone={count === 1} />
    list.splice(source !== -1 && index > source ? index + 1 : index, 0, gap)
  }
  return (
    <section className={styles.lane} data-lane={id}>
      <header>
        <Dot tint={tint} />
        {title}
        <span className={`number ${styles.count}`}>{count}</span>
        {tools}
      </header>
      {list.length > 0 && (
        <ul>
          {list}
          {cards.length > limit && <li ref={whenNear(() => setLimit(limit + CARDS_AT_ONCE))} aria-hidden />}
        </ul>
      )}
      {footer}
      {count === 0 && !isInUse && <p className={styles.empty}>No tasks</p>}
    </section>
  )
}

export interface CardProps {
  id: string
  className?: string
  children: ReactNode
}

export function Card({ id, className = '', children }: CardProps) {
  const held = use(HeldCardContext)
  const state = held?.id === id ? (held.isLanding ? styles.landing : styles.source) : ''
  return (
    <li className={`near-here ${styles.card} ${state} ${className}`} data-card={id}>
      {children}
    </li>
  )
}
