import { Minus, Sparkle, TrendingDown, TrendingUp } from 'lucide-react'
import { Icon } from '#core/ui/index.ts'
import type { TopicMomentumItem } from '#shared/channels/digest.ts'
import styles from './report.module.css'
import { TopicBar } from './topic-bar.tsx'

const TRENDS = {
  rising: { label: 'Rising', icon: TrendingUp, tone: styles.up },
  falling: { label: 'Cooling', icon: TrendingDown, tone: styles.cooling },
  new: { label: 'New', icon: Sparkle, tone: styles.new },
  stable: { label: 'Steady', icon: Minus, tone: '' },
} satisfies Record<TopicMomentumItem['trend'], object>

function TopicTrendBadge({ trend }: { trend: TopicMomentumItem['trend'] }) {
  const { label, icon, tone } = TRENDS[trend]
  return (
    <span className={`${styles.trend} ${tone}`}>
      {label}
      <Icon of={icon} />
    </span>
  )
}

export function DigestTopicMomentum({ topics }: { topics: readonly TopicMomentumItem[] }) {
  const largest = Math.max(...topics.map(({ noteCount }) => noteCount))
  return (
    <ul>
      {topics.map(({ tag, noteCount, trend }) => (
        <TopicBar key={tag} tag={tag} noteCount={noteCount} largest={largest}>
          <TopicTrendBadge trend={trend} />
        </TopicBar>
      ))}
    </ul>
  )
}
