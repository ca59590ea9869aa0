import { bindPort, getPlatformPort, resolvePort, type PortOptions } from '../platform/index.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { trackEvent, type TrackEvent } from '../telemetry/track-event.ts'
import { NoteIntelligenceService, type NoteIntelligencePort } from './note-intelligence-service.ts'

const getNoteIntelligencePort = (): NoteIntelligencePort =>
  getPlatformPort<NoteIntelligencePort>('noteIntelligence') ?? findAppBridge() ?? {}

interface ControllerOptions extends PortOptions<NoteIntelligencePort> {
  trackEvent?: TrackEvent
}

export const createNoteIntelligenceController = ({
  trackEvent: track = trackEvent,
  ...port
}: ControllerOptions = {}) => ({
  ...bindPort(NoteIntelligenceService, () => resolvePort(port, getNoteIntelligencePort)),
  weeklyDigestViewed: () => void track('weekly_digest_viewed'),
  weeklyDigestShared: () => void track('weekly_digest_shared'),
})

/** What the assistant and the index say about notes. Answers always come; what went wrong stands in them. */
export const noteIntelligenceController = createNoteIntelligenceController()
