import { registerWindowService } from '#core/registry/window-services.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'quick-capture': { initialContent: string; captureSource?: string }
  }
}

registerWindowService(async () => (await import('./text-capture-requests.ts')).followTextCaptureRequests())
