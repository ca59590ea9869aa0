import { ChevronRight } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { SimilarNote } from '#shared/channels/assistant.ts'
import type { VoiceInsightsRecord } from '#shared/channels/attachments.ts'
import { useClock } from '#core/lib/index.ts'
import { noteIntelligenceController } from '#core/note-intelligence/index.ts'
import { notesController } from '#core/notes/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { recordingStatusStore, useNoteAt } from '#core/workspace/index.ts'
import { Chip, Icon, Spinner } from '#core/ui/index.ts'
import { RightBarSectionLabel } from '#core/ui/parts/right-bar-parts.tsx'
import { formatSavedAgo } from './saved-ago.ts'

const SHOWN_SIMILAR = 5
const PAUSE_AFTER_SAVE_MS = 2000

interface Similar {
  path: string
  notes: readonly SimilarNote[]
}

/** Searches for similar notes only while the panel is visible, since each search reads the whole index. */
function useSimilarNotes(path: string | null, modified: number | undefined) {
  const [found, setFound] = useState<Similar>()
  const asked = useRef<string>(null)
  useEffect(() => {
    if (!path) return
    const pause = asked.current === path ? PAUSE_AFTER_SAVE_MS : 0
    let isGone = false
    async function load(from: string) {
      asked.current = from
      const notes = await noteIntelligenceController.similarNotes(from)
      if (!isGone) setFound({ path: from, notes })
    }
    const timer = setTimeout(() => void load(path), pause)
    return () => {
      isGone = true
      clearTimeout(timer)
    }
  }, [path, modified])
  const isLoading = path !== null && found?.path !== path
  return { notes: (found?.path === path && found?.notes) || [], isLoading }
}

function VoiceInsightsCard({ path }: { path: string | null }) {
  const version = recordingStatusStore((state) => state.insightsVersion)
  const [found, setFound] = useState<{ path: string; insights: VoiceInsightsRecord | null }>()
  useEffect(() => {
    if (!path) return
    let isGone = false
    const show = (insights: VoiceInsightsRecord | null) => !isGone && setFound({ path, insights })
    Promise.resolve(findAppBridge()?.voiceGetInsights?.(path)).then(
      (insights) => show(insights ?? null),
      () => show(null),
    )
    return () => void (isGone = true)
  }, [path, version])
  const insights = found?.path === path ? found?.insights : null
  if (!insights) return null
  const { summary, decisions, open_questions: questions, topics } = insights
  if (!summary && !decisions.length && !questions.length && !topics.length) return null
  const list = (title: string, items: readonly string[]) =>
    items.length > 0 && (
      <>
        <h4>{title}</h4>
        <ul>
          {items.map((item, index) => (
            <li key={index}>{item}</li>
          ))}
        </ul>
      </>
    )
  return (
    <section className="insights">
      <RightBarSectionLabel>Voice Insights</RightBarSectionLabel>
      <div dir="auto">
        {summary && <p>{summary}</p>}
        {list('Decisions', decisions)}
        {list('Open Questions', questions)}
        {topics.length > 0 && (
          <div className="chips">
            {topics.map((topic) => (
              <Chip key={topic}>{topic}</Chip>
            ))}
          </div>
        )}
      </div>
    </section>
  )
}

export function ThisNotePanel({ path }: { path: string | null }) {
  const note = useNoteAt(path)
  const { notes, isLoading } = useSimilarNotes(path, note && +note.modified)
  const [isExpanded, setExpanded] = useState(true)
  const saved = useClock(() => (note ? `saved ${formatSavedAgo(note.modified)}` : 'Open a note to see linked context.'))
  return (
    <div className="content">
      <RightBarSectionLabel>This Note</RightBarSectionLabel>
      <div className="about">
        <b className="cut">{note ? displayName(note.path) : 'No note open'}</b>
        <small>{saved}</small>
      </div>
      <VoiceInsightsCard path={path} />
      <RightBarSectionLabel end={isLoading ? <Spinner /> : <span className="number">{notes.length}</span>}>
        Linked
      </RightBarSectionLabel>
      <button type="button" className="row fold" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
        <Icon of={ChevronRight} className="turn" />
        Smart connections
      </button>
      <button type="button" className="hidden" tabIndex={-1} onClick={() => setExpanded(!isExpanded)}>
        Toggle linked notes
      </button>
      <div className="folds" inert={!isExpanded}>
        <div>
          {notes.length === 0 && <p className="quiet">{note ? 'No linked notes yet.' : 'Open a note to see links.'}</p>}
          {notes.slice(0, SHOWN_SIMILAR).map((similar) => (
            <button
              key={similar.path}
              type="button"
              className="row"
              onClick={() => notesController.open(similar.path, 'read', false, 'smart-connections')}
            >
              <span className="cut">{similar.title}</span>
            </button>
          ))}
        </div>
      </div>
    </div>
  )
}
