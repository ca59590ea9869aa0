export { AMBIENT_CAPTURE_DEFAULTS } from './capture-settings.ts'
export { classifyCapture } from './classify-capture.ts'
export { storeInboxCapture } from './inbox-capture-store.ts'
export { captureUrl, detectUrl } from './url-capture.ts'
