import { CalendarRange, ChartNoAxesColumn, CircleDashed, Hash, History, Link } from 'lucide-react'
import { useEffect, useState } from 'react'
import { noteIntelligenceController } from '#core/note-intelligence/index.ts'
import { notesController } from '#core/notes/index.ts'
import { useThemeInfo } from '#core/settings/index.ts'
import { navigationController } from '#core/workspace/index.ts'
import type { WeeklyDigestReport } from '#shared/channels/digest.ts'
import { ConnectionSuggestionsList } from './connection-suggestions-list.tsx'
import { formatDateSpan } from './date-span.ts'
import { DigestActivityStats } from './digest-activity-stats.tsx'
import { DigestHighlightStat } from './digest-highlight-stat.tsx'
import { DigestTopicMomentum } from './digest-topic-momentum.tsx'
import { ForgottenLoopsList } from './forgotten-loops-list.tsx'
import { ReportHeader, ReportPage, ReportSection } from './report-parts.tsx'
import styles from './report.module.css'
import { RevivedNotesList } from './revived-notes-list.tsx'
import { ShareOverlay } from './share-overlay.tsx'
import { WeeklyDigestShareCard } from './weekly-digest-share-card.tsx'

function openNote(path: string) {
  navigationController.setCurrentView('files')
  notesController.open(path, 'read', true, 'digest')
}

const QuietWeek = () => (
  <div className={styles.quiet}>
    <span aria-hidden>~</span>
    <h3>A quiet week</h3>
    <p>Not every week needs to be prolific. Your notes are here when you're ready.</p>
  </div>
)

function Share({ digest, onClose }: { digest: WeeklyDigestReport; onClose(): void }) {
  const { isLightTheme } = useThemeInfo()
  const span = formatDateSpan(digest.weekStart, digest.weekEnd)
  return (
    <ShareOverlay
      fileName={`yorv-digest-${span.replace(/\s/g, '-')}.png`}
      background={isLightTheme ? '#FFFBEB' : '#0f0f1a'}
      owner="WeeklyDigest"
      onSaved={noteIntelligenceController.weeklyDigestShared}
      onClose={onClose}
    >
      <WeeklyDigestShareCard digest={digest} isLightTheme={isLightTheme} />
    </ShareOverlay>
  )
}

function Report({ digest }: { digest: WeeklyDigestReport }) {
  const [isSharing, setSharing] = useState(false)
  const { activity, topicMomentum, openLoops, rediscoveries, connections } = digest
  const isQuiet = activity.notesCreated === 0 && activity.notesEdited <= 1
  return (
    <ReportPage title="Weekly Digest" icon={CalendarRange}>
      <ReportHeader
        title="Weekly Digest"
        fact={formatDateSpan(digest.weekStart, digest.weekEnd)}
        onShare={isQuiet ? undefined : () => setSharing(true)}
      />
      {isQuiet && <QuietWeek />}
      {!isQuiet && (
        <ReportSection icon={ChartNoAxesColumn} title="Week at a Glance">
          <DigestActivityStats activity={activity} />
        </ReportSection>
      )}
      {!isQuiet && topicMomentum.length > 0 && (
        <ReportSection icon={Hash} title="Topic Momentum">
          <DigestTopicMomentum topics={topicMomentum} />
        </ReportSection>
      )}
      {(!isQuiet || openLoops.length > 0) && (
        <ReportSection icon={CircleDashed} title="Open Loops">
          <ForgottenLoopsList loops={openLoops} onOpenNote={openNote} />
        </ReportSection>
      )}
      {!isQuiet && rediscoveries.length > 0 && (
        <ReportSection icon={History} title="Rediscoveries">
          <RevivedNotesList items={rediscoveries} onOpenNote={openNote} />
        </ReportSection>
      )}
      {connections.length > 0 && (
        <ReportSection icon={Link} title="Connections">
          <ConnectionSuggestionsList items={connections} onOpenNote={openNote} />
        </ReportSection>
      )}
      {!isQuiet && <DigestHighlightStat stat={digest.signatureStat} />}
      {isSharing && <Share digest={digest} onClose={() => setSharing(false)} />}
    </ReportPage>
  )
}

/** The week in review, as the main process reports it. */
export default function WeeklyDigest() {
  const [digest, setDigest] = useState<WeeklyDigestReport | null>()
  useEffect(() => {
    let isShown = true
    void noteIntelligenceController.weeklyDigest().then((report) => {
      if (!isShown) return
      setDigest(report)
      if (report) noteIntelligenceController.weeklyDigestViewed()
    })
    return () => {
      isShown = false
    }
  }, [])
  if (digest) return <Report digest={digest} />
  return (
    <p className={`middle ${styles.wait}`} role="status">
      {digest === null ? 'Could not generate digest. Try again later.' : 'Generating your weekly digest...'}
    </p>
  )
}
