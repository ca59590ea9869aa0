import { Activity, ChartNoAxesColumn, CircleDashed, Gem, Hash, Link, Telescope } from 'lucide-react'
import { useEffect, useState } from 'react'
import { commandFor, runCommand } from '#core/registry/commands.ts'
import { noteIntelligenceController } from '#core/note-intelligence/index.ts'
import { notesController } from '#core/notes/index.ts'
import { Spinner } from '#core/ui/index.ts'
import { navigationController } from '#core/workspace/index.ts'
import {
  ConnectionSuggestionsList,
  DigestHighlightStat,
  ForgottenLoopsList,
  ReportHeader,
  ReportPage,
  ReportSection,
} from '#features/digest/index.ts'
import type { VaultInsightReport } from '#shared/channels/digest.ts'
import { BuriedGemsList } from './buried-gems-list.tsx'
import { InsightOverviewStats } from './insight-overview-stats.tsx'
import { KnowledgeMapBars } from './knowledge-map-bars.tsx'
import { VaultInsightShare } from './vault-insight-share.tsx'
import styles from './vault-insight.module.css'

const GROWING_FROM = 10
const FULL_FROM = 50

function openNote(path: string) {
  navigationController.setCurrentView('files')
  notesController.open(path, 'read', true, 'vault-insight')
}

const VaultInsightEarlyState = ({ noteCount }: { noteCount: number }) => (
  <div className={`middle ${styles.early}`}>
    <h2>
      You've started {noteCount} {noteCount === 1 ? 'note' : 'notes'} - keep going!
    </h2>
    <p>
      We'll surface connections, trends, and buried gems once your vault grows. Vault Insight unlocks more sections at
      10 and 50 notes.
    </p>
  </div>
)

const ActivityCard = () => (
  <button
    type="button"
    className={`card pressable ${styles.activity}`}
    onClick={() => runCommand('view-visual-maps', 'menu')}
  >
    <span>
      <b>Activity Map</b>
      See your writing activity over time
    </span>
    <span className="end">
      Visual Maps <span className="arrow">→</span>
    </span>
  </button>
)

function Report({ report }: { report: VaultInsightReport }) {
  const [isSharing, setSharing] = useState(false)
  const { knowledgeMap, openLoops, buriedGems, connections } = report
  const isFull = report.noteCount >= FULL_FROM
  return (
    <ReportPage title="Vault Insight" icon={Telescope}>
      <ReportHeader title="Vault Insight" fact="A bird's-eye view of your knowledge" onShare={() => setSharing(true)} />
      <ReportSection icon={ChartNoAxesColumn} title="Overview">
        <InsightOverviewStats overview={report.overview} />
      </ReportSection>
      {commandFor('view-visual-maps') && (
        <ReportSection icon={Activity} title="Activity">
          <ActivityCard />
        </ReportSection>
      )}
      {knowledgeMap.length > 0 && (
        <ReportSection icon={Hash} title="Knowledge Map">
          <KnowledgeMapBars topics={knowledgeMap} />
        </ReportSection>
      )}
      {isFull && (
        <ReportSection icon={CircleDashed} title="Open Loops">
          <ForgottenLoopsList loops={openLoops} onOpenNote={openNote} />
        </ReportSection>
      )}
      {isFull && buriedGems.length > 0 && (
        <ReportSection icon={Gem} title="Buried Gems">
          <BuriedGemsList gems={buriedGems} onOpenNote={openNote} />
        </ReportSection>
      )}
      {connections.length > 0 && (
        <ReportSection icon={Link} title="Connections">
          <ConnectionSuggestionsList items={connections} onOpenNote={openNote} />
        </ReportSection>
      )}
      {isFull ? (
        <DigestHighlightStat stat={report.signatureStat} />
      ) : (
        <p className={styles.growing}>Your vault is growing! More sections unlock at 50 notes.</p>
      )}
      {isSharing && <VaultInsightShare report={report} onClose={() => setSharing(false)} />}
    </ReportPage>
  )
}

/** The whole vault at a glance. It shows more as the vault grows. */
export default function VaultInsight() {
  const [report, setReport] = useState<VaultInsightReport | null>()
  useEffect(() => {
    let isShown = true
    void noteIntelligenceController.vaultInsight().then((answer) => isShown && setReport(answer))
    return () => {
      isShown = false
    }
  }, [])
  if (report && report.noteCount < GROWING_FROM) return <VaultInsightEarlyState noteCount={report.noteCount} />
  if (report) return <Report report={report} />
  return (
    <p className={`middle ${styles.wait}`} role="status">
      {report === undefined && <Spinner />}
      {report === null ? 'Could not generate vault insight. Try again later.' : 'Generating vault insight...'}
    </p>
  )
}
