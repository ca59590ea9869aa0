import { getRuntime } from '#core/context/index.ts'
import { trackEvent, type TrackEvent } from '#core/telemetry/track-event.ts'
import {
  AMBIENT_CAPTURE_DEFAULTS,
  capturePdf,
  captureUrl,
  classifyCapture,
  detectUrl,
  storeInboxCapture,
} from '#features/inbox/index.ts'
import { errorText } from '#shared/result.ts'

const EVERYTHING = {
  pdf: true,
  image: true,
  code: true,
  text: true,
  settings: { ...AMBIENT_CAPTURE_DEFAULTS, minTextChars: 1 },
}

/** Keeps what was captured among the captures of the inbox, too. The note is safe by then, so a failure is only logged. */
export async function mirrorQuickCaptureToInbox(
  text: string,
  notePath: string | undefined,
  track: TrackEvent = trackEvent,
): Promise<void> {
  try {
    const capture = detectUrl(text)
      ? (capturePdf(text, 'quick_capture') ?? (await captureUrl(text, 'quick_capture')))
      : classifyCapture(text, 'quick_capture', EVERYTHING)
    // To look up the page of a link takes seconds, in which the note may have been protected.
    const hasNote = !notePath || (await getRuntime().adapters.fs.exists(notePath))
    if (capture && hasNote) await storeInboxCapture({ ...capture, notePath })
  } catch (error) {
    console.warn('[quickCapture] failed to mirror capture to inbox', error)
    trackQuickCaptureError(error, track)
  }
}

export const trackQuickCaptureError = (error: unknown, track: TrackEvent = trackEvent): void =>
  void track('silent_error', { module: 'quickCapture', message: errorText(error) || 'unknown' })
