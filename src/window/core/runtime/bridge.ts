import type { AppBridge } from '#shared/channels/index.ts'

declare global {
  interface Window {
    appBridge?: AppBridge
  }
}

/** For features that also work where the main process, or a part of it, is missing. */
export function findAppBridge(): Partial<AppBridge> | undefined {
  return typeof window === 'undefined' ? undefined : window.appBridge
}

/** Looked up at every call, so that whatever stands on it can be built before the bridge is there. */
export function requireAppBridge(): AppBridge {
  const bridge = findAppBridge()
  if (!bridge) throw new Error('The bridge to the main process is not available')
  return bridge as AppBridge
}
