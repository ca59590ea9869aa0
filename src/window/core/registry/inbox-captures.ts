import type { SettingsMap } from '#shared/settings/index.ts'

export interface InboxCapture {
  /** The same for the same thing, however often it is captured. */
  canonicalId: string
}

export interface AmbientCaptureSettings {
  url: boolean
  pdf: boolean
  image: boolean
  code: boolean
  text: boolean
}

/** What the inbox does for whoever brings it something. */
export interface InboxCaptures<Settings extends AmbientCaptureSettings = AmbientCaptureSettings> {
  readAmbientCaptureSettings(settings: SettingsMap): Settings
  detectUrl(text: string): (InboxCapture & { sourceUrl: string }) | null
  /** Looks up the page, too. */
  captureUrl(url: string, source: 'clipboard'): Promise<InboxCapture>
  classifyCapture(
    text: string,
    source: 'clipboard',
    wanted: AmbientCaptureSettings & { settings: Settings },
  ): InboxCapture | null
  storeInboxCapture(capture: InboxCapture): Promise<unknown>
}

let registered: InboxCaptures | undefined

export const registerInboxCaptures = <Settings extends AmbientCaptureSettings>(
  captures: InboxCaptures<Settings>,
): void => {
  registered = captures as unknown as InboxCaptures
}
export const inboxCaptures = (): InboxCaptures | undefined => registered
