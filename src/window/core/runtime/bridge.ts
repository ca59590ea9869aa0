import type { AppBridge } from '#shared/channels/index.ts'

declare global {
  interface Window {
    appBridge?: AppBridge
  }
}

/** Undefined without a main process, for features that also work without it. */
export function findAppBridge(): Partial<AppBridge> | undefined {
  return typeof window === 'undefined' ? undefined : window.appBridge
}

/** Looked up for every call, so that its callers can be created before the bridge exists. */
export function requireAppBridge(): AppBridge {
  const bridge = findAppBridge()
  if (!bridge) throw new Error('The bridge to the main process is not available')
  return bridge as AppBridge
}
