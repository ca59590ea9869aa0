import { FigureTiles } from '#features/digest/index.ts'
import type { VaultOverview } from '#shared/channels/digest.ts'

export const InsightOverviewStats = ({ overview }: { overview: VaultOverview }) => (
  <FigureTiles
    isOneColumnWhenNarrow
    tiles={[
      { label: 'Total Notes', value: overview.totalNotes.toLocaleString() },
      { label: 'Time Span', value: `${overview.timeSpanWeeks} ${overview.timeSpanWeeks === 1 ? 'week' : 'weeks'}` },
      { label: 'Avg / Week', value: overview.avgNotesPerWeek.toFixed(1) },
    ]}
  />
)
