import { registerInboxCaptures } from '#core/registry/inbox-captures.ts'
import { readAmbientCaptureSettings } from './capture-settings.ts'
import { classifyCapture } from './classify-capture.ts'
import { storeInboxCapture } from './inbox-capture-store.ts'
import { captureUrl, detectUrl } from './url-capture.ts'

registerInboxCaptures({ readAmbientCaptureSettings, detectUrl, captureUrl, classifyCapture, storeInboxCapture })
