import type { WeeklyDigestReport } from '#shared/channels/digest.ts'
import { formatDateSpan } from './date-span.ts'
import { ShareCard } from './share-card.tsx'

interface WeeklyDigestShareCardProps {
  digest: WeeklyDigestReport
  isLightTheme: boolean
}

export const WeeklyDigestShareCard = ({ digest, isLightTheme }: WeeklyDigestShareCardProps) => (
  <ShareCard
    title="My Week in Thinking"
    fact={formatDateSpan(digest.weekStart, digest.weekEnd)}
    figures={[
      { label: 'Notes Created', value: digest.activity.notesCreated.toLocaleString() },
      { label: 'Words', value: digest.activity.wordsWritten.toLocaleString() },
      { label: 'Days Active', value: `${digest.activity.activeDays}/${digest.activity.totalDays}` },
    ]}
    topics={digest.topicMomentum}
    stat={digest.signatureStat}
    isLight={isLightTheme}
  />
)
