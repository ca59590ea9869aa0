import { FigureTiles } from '#features/digest/index.ts'
import type { VaultOverview } from '#shared/channels/digest.ts'

export const weeksText = (weeks: number): string => `${weeks.toLocaleString()} ${weeks === 1 ? 'week' : 'weeks'}`

const ONE_DECIMAL = { minimumFractionDigits: 1, maximumFractionDigits: 1 }

export const InsightOverviewStats = ({ overview }: { overview: VaultOverview }) => (
  <FigureTiles
    isOneColumnWhenNarrow
    tiles={[
      { label: 'Total Notes', value: overview.totalNotes.toLocaleString() },
      { label: 'Time Span', value: weeksText(overview.timeSpanWeeks) },
      { label: 'Avg / Week', value: overview.avgNotesPerWeek.toLocaleString(undefined, ONE_DECIMAL) },
    ]}
  />
)
