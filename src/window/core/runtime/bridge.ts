import type { AppBridge } from '#shared/channels/index.ts'

/** Members that newer layers below the page offer and older ones lack. */
export interface OptionalBridge {
  windowStartMove?(): Promise<void>
  windowStartResize?(edge: ResizeEdge): Promise<void>
}

export type ResizeEdge = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw'

declare global {
  interface Window {
    appBridge?: AppBridge & OptionalBridge
  }
}

/** Looked up at every call, so that whatever stands on it can be built before the bridge is there. */
export function requireAppBridge(): AppBridge & OptionalBridge {
  if (!window.appBridge) throw new Error('The bridge to the main process is not available')
  return window.appBridge
}
