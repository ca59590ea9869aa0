import { ShareCard, ShareOverlay } from '#features/digest/index.ts'
import type { VaultInsightReport } from '#shared/channels/digest.ts'
import { weeksText } from './insight-overview-stats.tsx'

interface VaultInsightShareProps {
  report: VaultInsightReport
  onClose(): void
}

const VaultInsightShareCard = ({
  report: { overview, knowledgeMap, signatureStat },
}: {
  report: VaultInsightReport
}) => (
  <ShareCard
    title="Vault Insight"
    fact={`${overview.totalNotes} notes - ${weeksText(overview.timeSpanWeeks)}`}
    figures={[
      { label: 'Notes', value: overview.totalNotes },
      { label: 'Span', value: `${overview.timeSpanWeeks}w` },
      { label: 'Per Week', value: overview.avgNotesPerWeek.toFixed(1) },
    ]}
    topics={knowledgeMap}
    stat={signatureStat}
  />
)

export const VaultInsightShare = ({ report, onClose }: VaultInsightShareProps) => (
  <ShareOverlay fileName="yorv-vault-insight.png" background="#0f0f1a" owner="VaultInsight" onClose={onClose}>
    <VaultInsightShareCard report={report} />
  </ShareOverlay>
)
