import { registerWindowService } from '#core/registry/window-services.ts'

registerWindowService(async () => (await import('./ambient-capture.ts')).followClipboard())
