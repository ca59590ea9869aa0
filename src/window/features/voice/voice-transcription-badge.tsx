import { Settings, TriangleAlert, X } from 'lucide-react'
import { useState } from 'react'
import { localTextStorage } from '#core/platform/index.ts'
import { notesController } from '#core/notes/index.ts'
import { appStore, focusedPath, recordingStatusStore, uiController } from '#core/workspace/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { Button, Icon, IconButton, Spinner } from '#core/ui/index.ts'
import {
  badgeGroupOf,
  badgeText,
  badgeTip,
  keysOf,
  parseDismissals,
  withDismissed,
  type BadgeGroup,
} from './voice-badge.ts'
import './voice-badge.css'

const KEY = 'yorv.voiceBadge.dismissed'

const BadgeIcon = ({ state }: Pick<BadgeGroup, 'state'>) => {
  if (state === 'failed') return <Icon of={TriangleAlert} />
  return state === 'setup' ? <Icon of={Settings} /> : <Spinner />
}

/** How the voice notes are doing that are being written down in the background. */
export default function VoiceTranscriptionBadge() {
  const isAmongFiles = appStore(({ currentView }) => currentView === 'files')
  const shownNote = appStore(focusedPath)
  // The note that the user looks at shows it itself.
  const statuses = new Map(
    [...recordingStatusStore((state) => state.statusByRecordingId)].filter(
      ([, { note }]) => note === null || note.path !== shownNote,
    ),
  )
  const [dismissed, setDismissed] = useState(() => parseDismissals(localTextStorage.get(KEY)))
  // A chat and the graph have their own controls in its place.
  const group = isAmongFiles ? badgeGroupOf(statuses) : null
  if (!group || keysOf(group).every((key) => dismissed.has(key))) return null

  const { state, recordings } = group
  const { note } = recordings.at(-1)!
  const isLasting = state === 'setup' || state === 'failed'
  function dismiss() {
    const next = withDismissed(dismissed, keysOf(group!))
    setDismissed(next)
    localTextStorage.set(KEY, JSON.stringify([...next]))
    trackEvent('voice_transcription_badge_dismissed', { state, count: recordings.length })
  }
  return (
    <div
      className={`pill voice-badge ${state}`}
      role="status"
      aria-live="polite"
      data-testid="voice-transcription-status-badge"
      data-tip={badgeTip(group)}
    >
      <BadgeIcon state={state} />
      {badgeText(group)}
      {state === 'setup' && (
        <Button kind="plain" onClick={() => uiController.requestSettings('ai')}>
          Set up
        </Button>
      )}
      {state === 'failed' && note && (
        <Button kind="plain" onClick={() => notesController.open(note.path, 'read', true, 'voice')}>
          Open note
        </Button>
      )}
      {isLasting && <IconButton small icon={X} label="Dismiss" onClick={dismiss} />}
    </div>
  )
}
